/*
 * Shows the settings of one conversation: ways to search and members, a remark, and two switches.
 * The switches and the remark form appear once the store has its record; before that a status line
 * stands in for them. Switches write immediately through setConversationPreference, while the
 * remark is a draft in the store that is written on submit. All of them read the same writing
 * state, so one write in progress blocks starting another from these controls.
 */
import type { ReactNode, SubmitEvent } from 'react'
import type { ConversationRef } from '../../../../common/account/index.ts'
import { useStore } from '../../../base/index.ts'
import { Button, Field, Icon, Input, RowButton, SettingRow, Switch } from '../../../ui/index.ts'
import type { SettingsStore } from './settings-store.ts'

interface ConversationSettingsProps {
  kind: ConversationRef['kind']
  store: SettingsStore
  /** Without a remark. */
  name: string
  onSearch: () => void
  /**
   * Leaving it out removes both the member row and the leave button. Both call this same callback,
   * so the button does not itself end the membership.
   */
  onMembers?: () => void
  /** Stands last: the way to end a friendship. */
  children?: ReactNode
}

/**
 * Each field name serves both to read the record and to name the preference being written, so it
 * must match in both places. The constant assertion keeps the names as literal types.
 */
const toggles = [
  { field: 'muted', label: '消息免打扰' },
  { field: 'pinned', label: '置顶会话' },
] as const

export function ConversationSettings({ kind, store, name, onSearch, onMembers, children }: ConversationSettingsProps) {
  const { record, writing } = useStore(store)
  const onward = <Icon name="ChevronRight" size={14} />
  return (
    <div className="collaboration-settings">
      <div>
        <RowButton mark={<Icon name="Search" />} value={onward} onClick={onSearch}>
          查找历史消息
        </RowButton>
        {onMembers && (
          <RowButton mark={<Icon name="Users" />} value={onward} onClick={onMembers}>
            成员管理
          </RowButton>
        )}
      </div>
      {record ? (
        <>
          <RemarkForm kind={kind} store={store} name={name} stored={record.remark ?? ''} />
          <fieldset aria-label="会话偏好">
            {toggles.map(({ field, label }) => (
              <SettingRow key={field} label={label}>
                <Switch
                  aria-label={label}
                  checked={record[field]}
                  disabled={writing !== undefined}
                  onCheckedChange={value => store.setConversationPreference({ field, value })}
                />
              </SettingRow>
            ))}
          </fieldset>
        </>
      ) : (
        <small role="status">正在读取云端设置…</small>
      )}
      {onMembers && (
        <Button variant="danger" onClick={onMembers}>
          退出群聊…
        </Button>
      )}
      {children}
    </div>
  )
}

type RemarkFormProps = Pick<ConversationSettingsProps, 'kind' | 'store' | 'name'> & { stored: string }

/**
 * The draft lives in the store and stored is the saved value, an empty string when there is no
 * remark. Cancelling copies stored back into the draft. During another write the input stays
 * editable, but both buttons are disabled.
 */
function RemarkForm({ kind, store, name, stored }: RemarkFormProps) {
  const { remark, writing } = useStore(store)
  const isGroup = kind === 'group'
  // An exact comparison without trimming, so an added space counts as a change, and so does
  // clearing a saved remark.
  const isChanged = remark !== stored
  // Keeps the footer with its progress label visible during the save, even if the draft already
  // equals the stored value.
  const isSaving = writing === 'remark'

  function submit(event: SubmitEvent): void {
    // Stops the browser from submitting the form itself and reloading the page.
    event.preventDefault()
    // Enter can submit the form while the footer and its save button are hidden, so an unchanged
    // remark is filtered out here.
    if (isChanged) void store.setConversationPreference({ field: 'remark', value: remark })
  }

  return (
    <form onSubmit={submit}>
      <Field label={isGroup ? '本群备注' : '备注'} help={stored && stored !== name && `原名称：${name}`}>
        {control => (
          <Input
            {...control}
            aria-label="备注"
            placeholder={isGroup ? '为群聊设置备注' : '为联系人设置备注'}
            maxLength={80}
            value={remark}
            disabled={isSaving}
            onChange={event => store.editRemark(event.target.value)}
          />
        )}
      </Field>
      {(isChanged || isSaving) && (
        <footer>
          <Button size="sm" disabled={writing !== undefined} onClick={() => store.editRemark(stored)}>
            取消修改
          </Button>
          <Button type="submit" variant="primary" size="sm" disabled={writing !== undefined}>
            {isSaving ? '保存中…' : '保存备注'}
          </Button>
        </footer>
      )}
    </form>
  )
}
