/*
 * Draws the settings that go with a share: title, way of forwarding, expiry, note and, in a menu
 * of its own, permissions. Both components take their values from the picker state and hand
 * changes to picker.setOptions, keeping nothing themselves. The review decides which controls make
 * sense for the present choices, and the inputs decide what is on offer. While the picker is
 * locked, the surrounding fieldsets disable the controls inside them.
 */
import { maxShareTitleLength, type ShareDuration } from '../../../common/sharing/index.ts'
import { Checkbox, Field, FloatingMenu, Icon, Input, Label, Segmented, Textarea } from '../../ui/index.ts'
import type { PickerPartProps } from './content-chooser.tsx'

const modeLabels = { merged: '合并转发', individual: '逐条转发' }

/**
 * The order here is the order in the menu. The literal types let each name index both the
 * permissions and their availability.
 */
const permissionLabels = [
  ['download', '允许下载原件'],
  ['saveCopy', '允许保存副本'],
  ['forward', '允许再次转发'],
] as const

function shareExpiryOptions(permanentAvailable = false) {
  // Spread into the permanent option below: it adds nothing when permanence is available, else it
  // greys the option out with an explanation. A missing flag counts as not available.
  const permanent = permanentAvailable ? {} : { disabled: true, description: '服务升级后可用' }
  return [
    { value: 'permanent', label: '永久', ...permanent },
    { value: '30d', label: '30天' },
    { value: '7d', label: '7天' },
    { value: '1d', label: '1天' },
  ] as const
}

/**
 * A field that is hidden keeps its value in the state. With a single file from a conversation, for
 * example, title and mode disappear and the review uses 'individual', but state.mode stays as it
 * was and counts again once the selection changes.
 */
export function ShareOptionFields({ picker, state, review, locked }: PickerPartProps) {
  const { source, modes, permanentAvailable } = state.inputs
  // The same limit feeds the counter, the text area and the check in reviewChoices, so all three
  // must go on reading it from the review.
  const { maxNoteLength } = review.limits
  return (
    <fieldset className="vrd-share-options" disabled={locked}>
      {!review.isAttachment && !review.isMessageFile && (
        <Field label="分享标题" className="vrd-share-title">
          {control => (
            <Input
              {...control}
              value={state.title}
              maxLength={maxShareTitleLength}
              onChange={event => picker.setOptions({ title: event.target.value })}
            />
          )}
        </Field>
      )}
      {source.kind === 'collaboration_messages' && !review.isMessageFile && (
        <div className="vrd-field">
          <span>转发方式</span>
          <Segmented
            aria-label="转发方式"
            value={state.mode}
            options={modes.map(value => ({ value, label: modeLabels[value] }))}
            onChange={mode => picker.setOptions({ mode })}
          />
        </div>
      )}
      {review.expires && (
        <div className="vrd-field">
          <span>分享有效期</span>
          <Segmented<ShareDuration>
            aria-label="分享有效期"
            value={state.duration}
            options={shareExpiryOptions(permanentAvailable)}
            onChange={duration => picker.setOptions({ duration })}
          />
        </div>
      )}
      <Field
        className="vrd-share-note"
        label={
          <>
            留言<small>{`${state.note.length} / ${maxNoteLength}`}</small>
          </>
        }
      >
        {control => (
          <Textarea
            {...control}
            aria-label="留言"
            placeholder="留言（可选）"
            rows={1}
            value={state.note}
            maxLength={maxNoteLength}
            onChange={event => picker.setOptions({ note: event.target.value })}
          />
        )}
      </Field>
    </fieldset>
  )
}

/**
 * A tick sends the whole set of permissions with one name replaced, so permissions that are not
 * offered keep the value they had.
 */
export function PermissionMenu({ picker, state: { permissions, inputs }, review, locked }: PickerPartProps) {
  // Without permissionsAvailable nothing is offered, and the menu stays away altogether.
  const offered = permissionLabels.filter(([name]) => inputs.permissionsAvailable?.[name])
  // A file that arrives as an ordinary message can be saved and handed on, whatever was ticked here.
  if (!permissions || review.mode !== 'merged' || review.isAttachment || offered.length === 0) return null
  return (
    <FloatingMenu
      label="高级设置"
      placement="above-start"
      triggerClass="vrd-share-advanced"
      trigger={
        <>
          高级设置
          <Icon name="ChevronUp" size={14} />
        </>
      }
    >
      <fieldset className="vrd-share-permissions" aria-label="分享权限" disabled={locked}>
        {offered.map(([name, label]) => (
          <Label key={name}>
            <Checkbox
              checked={permissions[name]}
              // The menu closes at a click on any of its buttons.
              onClick={event => event.stopPropagation()}
              onCheckedChange={isAllowed => picker.setOptions({ permissions: { ...permissions, [name]: isAllowed } })}
            />
            {label}
          </Label>
        ))}
      </fieldset>
    </FloatingMenu>
  )
}
