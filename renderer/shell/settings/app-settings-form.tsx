import { type AppSettingsPatch, type AppSettingsRecord, defaultAppSettings } from '../../../common/settings/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  localPermissionModes,
  ModelMenu,
  normalizeReasoningEffort,
  reasoningEfforts,
  systemDefaultModel,
} from '../../composer/index.ts'
import { RetryNotice, Section, Segmented, SettingRow, Switch } from '../../ui/index.ts'
import { AppSettingsStore } from './app-settings-store.ts'
import { SubagentLimitRow, WaitTimeRow } from './number-rows.tsx'

const beforeReading: AppSettingsRecord = {
  ...defaultAppSettings(),
  agentBrowserToolsEnabled: false,
  hitlWaitMode: 'manual',
}

const permissionOptions = localPermissionModes.map(({ value, name }) => ({ value, label: name }))

const waitModeOptions = [
  { value: 'timed', label: '倒计时采用推荐' },
  { value: 'manual', label: '完全阻塞等待' },
] as const

/** Every control saves at once. */
export function AppSettingsForm({ revision, busy }: { revision: number; busy: boolean }) {
  const store = useOwnedStore(() => new AppSettingsStore(window.desktop, revision))
  const { held, saving, failure } = useStore(store)
  const disabled = busy || !held
  const form: Form = {
    settings: held?.settings ?? beforeReading,
    isRead: held !== undefined,
    saving,
    save: patch => store.save(patch),
  }

  return (
    <div>
      {/* A save takes a moment, and `disabled` would throw the keyboard's focus out of the form each time. */}
      <fieldset
        className="vrd-settings-fields"
        data-unread={held ? undefined : ''}
        disabled={disabled}
        aria-disabled={saving || undefined}
      >
        <ApplicationSection form={form} />
        <NotificationSection form={form} />
        <AgentSection form={form} revision={revision} disabled={disabled} />
      </fieldset>
      <p className="vrd-settings-status" role="status">
        {saving ? '正在保存…' : held?.warning}
      </p>
      {failure && (
        <RetryNotice className="vrd-settings-failure" disabled={saving} onRetry={() => store.retry()}>
          {failure.message}
        </RetryNotice>
      )}
    </div>
  )
}

interface Form {
  settings: AppSettingsRecord
  isRead: boolean
  saving: boolean
  save: (patch: AppSettingsPatch) => Promise<void>
}

type SwitchKey = {
  [Key in keyof AppSettingsRecord]: AppSettingsRecord[Key] extends boolean ? Key : never
}[keyof AppSettingsRecord]

function SwitchRow({ form, name, label, note }: { form: Form; name: SwitchKey; label: string; note?: string }) {
  return (
    <SettingRow label={label} note={note}>
      {/* A new switch for the stored value: the old one would slide there from the default. */}
      <Switch
        key={String(form.isRead)}
        aria-label={label}
        checked={form.settings[name]}
        onCheckedChange={on => form.save({ [name]: on })}
      />
    </SettingRow>
  )
}

function ApplicationSection({ form }: { form: Form }) {
  return (
    <Section heading="应用设置">
      <SwitchRow form={form} name="webSearchEnabled" label="允许智能体联网搜索" />
      <SwitchRow form={form} name="agentBrowserToolsEnabled" label="允许智能体操作网页" />
      <SettingRow
        label="默认执行权限"
        note="仅影响新会话。完全控制额外免除网页操作逐次确认；登录验证、用户询问与 VL 沙盒授权仍需处理。"
      >
        <Segmented
          aria-label="默认执行权限"
          options={permissionOptions}
          value={form.settings.defaultExecutionPermission}
          onChange={defaultExecutionPermission => form.save({ defaultExecutionPermission })}
        />
      </SettingRow>
      <SwitchRow form={form} name="showReasoning" label="显示思考过程" />
      <SwitchRow form={form} name="showContextUsage" label="显示上下文圆环" />
    </Section>
  )
}

function NotificationSection({ form }: { form: Form }) {
  return (
    <Section heading="消息通知">
      <SwitchRow
        form={form}
        name="messageNotificationsEnabled"
        label="协作消息提醒"
        note="收到私聊或群聊消息时提醒。关闭后，消息仍会同步并显示未读数。"
      />
      <SwitchRow
        form={form}
        name="taskNotificationsEnabled"
        label="任务提醒"
        note="任务完成、执行异常或需要你处理时发送系统通知。任务列表和状态标记始终保留。"
      />
      <SwitchRow
        form={form}
        name="notificationSoundEnabled"
        label="通知声音"
        note="仅控制当前账号在这台电脑上的提醒。系统通知还需在操作系统设置中允许。"
      />
    </Section>
  )
}

function AgentSection({ form, revision, disabled }: { form: Form; revision: number; disabled: boolean }) {
  const { settings, saving, save } = form
  return (
    <Section heading="智能体">
      <SettingRow
        label="新会话默认模型"
        note="用于当前账号在这台电脑上新建的会话。已有会话保留原模型，也可在会话中单独选择。"
      >
        <ModelMenu
          defaultOption
          scopeKey={String(revision)}
          disabled={disabled}
          value={settings.defaultModel ?? undefined}
          onChange={id => save({ defaultModel: id === systemDefaultModel ? null : id })}
        />
      </SettingRow>
      <SettingRow
        label="默认思考模式"
        note="低：更快响应；中：平衡深度与速度；高：适合复杂任务。新会话使用此模式，也可在会话内单独调整。"
      >
        <Segmented
          aria-label="默认思考模式"
          options={reasoningEfforts}
          value={normalizeReasoningEffort(settings.defaultAgentEffort)}
          onChange={defaultAgentEffort => save({ defaultAgentEffort })}
        />
      </SettingRow>
      <SubagentLimitRow
        stored={settings.maxConcurrentSubagents}
        saving={saving}
        onSave={maxConcurrentSubagents => save({ maxConcurrentSubagents })}
      />
      <SettingRow
        label="智能体提问"
        note="倒计时从提问发起时开始，切换页面或滚动卡片不会暂停。点击选项、切换题目或编辑回答后转为手动等待；完全阻塞模式一直等待你的答复。"
      >
        <Segmented
          aria-label="智能体提问"
          options={waitModeOptions}
          value={settings.hitlWaitMode}
          onChange={hitlWaitMode => save({ hitlWaitMode })}
        />
      </SettingRow>
      {settings.hitlWaitMode === 'timed' && (
        <WaitTimeRow
          stored={settings.hitlTimeoutSeconds}
          saving={saving}
          onSave={hitlTimeoutSeconds => save({ hitlTimeoutSeconds })}
        />
      )}
    </Section>
  )
}
