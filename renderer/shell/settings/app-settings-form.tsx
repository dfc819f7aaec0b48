/*
 * Draws the settings of one account as three sections of rows over one `AppSettingsStore`. A
 * control hands its new value to `save`, the store sends it to the desktop, and the rows redraw
 * from the result that the store then holds. Nothing is shown as changed before the desktop has
 * confirmed it. `Fields` locks the controls until the settings are read, and `Outcome` tells how
 * the last read or save went.
 */
import type { ReactNode } from 'react'
import type { AppSettingsPatch, AppSettingsRecord } from '../../../common/settings/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  localPermissionModes,
  ModelMenu,
  normalizeReasoningEffort,
  reasoningEfforts,
  systemDefaultModel,
} from '../../composer/index.ts'
import { RetryNotice, Section, Segmented, Switch } from '../../ui/index.ts'
import { AppSettingsStore, shownSettings } from './app-settings-store.ts'
import { SubagentLimitRow, WaitTimeRow } from './number-rows.tsx'
import { Setting, type SettingProps } from './setting.tsx'

const permissionOptions = localPermissionModes.map(({ value, name }) => ({ value, label: name }))

/**
 * The values are those of `hitlWaitMode`. `as const` keeps them as literals, so that `save` gets
 * one of the two and not just a string.
 */
const waitModeOptions = [
  { value: 'timed', label: '倒计时采用推荐' },
  { value: 'manual', label: '完全阻塞等待' },
] as const

/** Every control saves at once. The form only owns the store; each part selects what it draws. */
export function AppSettingsForm({ revision, busy }: { revision: number; busy: boolean }) {
  // The store keeps this revision: its saves carry it, and a result for another revision is
  // ignored.
  const store = useOwnedStore(() => new AppSettingsStore(window.desktop, revision))
  // `Outcome` stands outside `Fields` because a disabled fieldset disables the buttons in it.
  // After a failed first read the fieldset stays disabled, and the retry button has to work just
  // then.
  return (
    <div className="vrd-app-settings">
      <Fields store={store} busy={busy}>
        <ApplicationSection store={store} />
        <NotificationSection store={store} />
        <AgentSection store={store} revision={revision} busy={busy} />
      </Fields>
      <Outcome store={store} />
    </div>
  )
}

/**
 * While a save runs, the controls are only marked with `aria-disabled` and still react. What they
 * send meanwhile goes no further, since the store's `save` returns at once while `saving` is set.
 */
function Fields({ store, busy, children }: { store: AppSettingsStore; busy: boolean; children: ReactNode }) {
  const { isRead, saving } = useStore(store, ({ held, saving }) => ({ isRead: held !== undefined, saving }))
  return (
    // A save takes a moment, and `disabled` would throw the keyboard's focus out of the form each time.
    <fieldset
      className="vrd-settings-fields"
      data-unread={isRead ? undefined : ''}
      disabled={busy || !isRead}
      aria-disabled={saving || undefined}
    >
      {children}
    </fieldset>
  )
}

/**
 * The status paragraph stays mounted even when it is empty, since screen readers announce a change
 * of text more reliably in a region that is already there. A warning that came with the held
 * result gives way to the saving text and returns after it.
 */
function Outcome({ store }: { store: AppSettingsStore }) {
  const { held, saving, failure } = useStore(store)
  return (
    <>
      <p className="vrd-settings-status" role="status">
        {saving ? '正在保存…' : held?.warning}
      </p>
      {failure && (
        <RetryNotice className="vrd-settings-failure" disabled={saving} onRetry={() => store.retry()}>
          {failure.message}
        </RetryNotice>
      )}
    </>
  )
}

/**
 * The names of the settings that are plain booleans, so that a switch can't be put on a choice or
 * a number. `showReasoning` passes, while `hitlWaitMode` becomes `never` and drops out of the
 * union. `-?` takes away the optional marks of the patch, which would otherwise add `undefined` to
 * the result.
 */
type SwitchKey = {
  [Key in keyof AppSettingsPatch]-?: AppSettingsRecord[Key] extends boolean ? Key : never
}[keyof AppSettingsPatch]

function SwitchRow(row: Omit<SettingProps<SwitchKey>, 'children'>) {
  // Turns true with the first result and then stays so while one is held. Later changes therefore
  // keep the same switch, and only the step from default to stored value replaces it.
  const isRead = useStore(row.store, state => state.held !== undefined)
  return (
    // A new switch for the stored value: the old one would slide there from the default.
    <Setting key={String(isRead)} {...row}>
      {(on, save) => <Switch aria-label={row.label} checked={on} onCheckedChange={save} />}
    </Setting>
  )
}

function ApplicationSection({ store }: { store: AppSettingsStore }) {
  return (
    <Section heading="应用设置">
      <SwitchRow store={store} name="webSearchEnabled" label="允许智能体联网搜索" />
      <SwitchRow store={store} name="agentBrowserToolsEnabled" label="允许智能体操作网页" />
      <Setting
        store={store}
        name="defaultExecutionPermission"
        label="默认执行权限"
        note="仅影响新会话。完全控制额外免除网页操作逐次确认；登录验证、用户询问与 VL 沙盒授权仍需处理。"
      >
        {(value, save) => (
          <Segmented aria-label="默认执行权限" options={permissionOptions} value={value} onChange={save} />
        )}
      </Setting>
      <SwitchRow store={store} name="showReasoning" label="显示思考过程" />
      <SwitchRow store={store} name="showContextUsage" label="显示上下文圆环" />
    </Section>
  )
}

function NotificationSection({ store }: { store: AppSettingsStore }) {
  return (
    <Section heading="消息通知">
      <SwitchRow
        store={store}
        name="messageNotificationsEnabled"
        label="协作消息提醒"
        note="收到私聊或群聊消息时提醒。关闭后，消息仍会同步并显示未读数。"
      />
      <SwitchRow
        store={store}
        name="taskNotificationsEnabled"
        label="任务提醒"
        note="任务完成、执行异常或需要你处理时发送系统通知。任务列表和状态标记始终保留。"
      />
      <SwitchRow
        store={store}
        name="notificationSoundEnabled"
        label="通知声音"
        note="仅控制当前账号在这台电脑上的提醒。系统通知还需在操作系统设置中允许。"
      />
    </Section>
  )
}

function AgentSection({ store, revision, busy }: { store: AppSettingsStore; revision: number; busy: boolean }) {
  const isRead = useStore(store, state => state.held !== undefined)
  // Before the first read the shown mode is 'manual', and after a failed one there is none, so the
  // row for the waiting time appears only once a stored 'timed' is known.
  const isTimed = useStore(store, state => shownSettings(state)?.hitlWaitMode === 'timed')
  // The system default model is stored as null. Picking it in the menu saves null instead of its
  // id, and a stored null goes back to the menu as undefined.
  return (
    <Section heading="智能体">
      <Setting
        store={store}
        name="defaultModel"
        label="新会话默认模型"
        note="用于当前账号在这台电脑上新建的会话。已有会话保留原模型，也可在会话中单独选择。"
      >
        {(value, save) => (
          <ModelMenu
            defaultOption
            scopeKey={String(revision)}
            disabled={busy || !isRead}
            value={value ?? undefined}
            onChange={id => save(id === systemDefaultModel ? null : id)}
          />
        )}
      </Setting>
      <Setting
        store={store}
        name="defaultAgentEffort"
        label="默认思考模式"
        note="低：更快响应；中：平衡深度与速度；高：适合复杂任务。新会话使用此模式，也可在会话内单独调整。"
      >
        {(value, save) => (
          <Segmented
            aria-label="默认思考模式"
            options={reasoningEfforts}
            value={normalizeReasoningEffort(value)}
            onChange={save}
          />
        )}
      </Setting>
      <SubagentLimitRow store={store} />
      <Setting
        store={store}
        name="hitlWaitMode"
        label="智能体提问"
        note="倒计时从提问发起时开始，切换页面或滚动卡片不会暂停。点击选项、切换题目或编辑回答后转为手动等待；完全阻塞模式一直等待你的答复。"
      >
        {(value, save) => <Segmented aria-label="智能体提问" options={waitModeOptions} value={value} onChange={save} />}
      </Setting>
      {isTimed && <WaitTimeRow store={store} />}
    </Section>
  )
}
