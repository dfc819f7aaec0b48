/*
 * Draws the buttons and the overflow menu of one queued message and turns clicks into operations
 * for the caller. A locked item or an operation in flight disables what would change the item,
 * while an uncertain one offers just a check. `menuEntries` decides label, disabled state and
 * operation together, so the menu only has to loop over them.
 */
import {
  type ComposerOperation,
  type ComposerQueue,
  isQueueItemLocked,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { Button, FloatingMenu, Icon, IconButton, isMac } from '../../ui/index.ts'

export interface QueueControlsProps {
  queue: ComposerQueue
  item: QueueItem
  index: number
  /** An operation is in flight. */
  busy: boolean
  /** The composer is locked. */
  disabled: boolean
  /** The composer has something to send. */
  canSend: boolean
  waitingHitl: boolean
  waitingApproval: boolean
  /** Not so in the queue of a cloud computer, where a removal can't be undone either. */
  allowSteer?: boolean
  onAction: (operation: ComposerOperation) => void
  onRemove: (itemId: string) => void
  onFollow: () => void
}

/**
 * An item that is open in the composer counts as locked too, so it can't be dragged, removed or
 * dispatched from the tray meanwhile.
 */
export const isItemLocked = (item: QueueItem): boolean => isQueueItemLocked(item) || item.status === 'editing'

export function QueueControls(props: QueueControlsProps) {
  const { queue, item, busy, allowSteer = true, onAction, onFollow } = props
  const { id } = item
  const isFixed = isItemLocked(item) || busy
  // Returns before the other controls, because an item whose delivery is in doubt must not be sent
  // again, moved or removed from here.
  if (item.status === 'uncertain') {
    return (
      <Button size="sm" disabled={busy || props.disabled} onClick={() => onAction({ type: 'resolveAccepted', id })}>
        检查接收状态
      </Button>
    )
  }
  return (
    <>
      {allowSteer && (
        <Button
          variant="ghost"
          size="sm"
          title={queue.paused ? '发送此消息并继续队列' : '立即发送 / 调整方向'}
          disabled={isFixed || props.waitingHitl || props.waitingApproval}
          onClick={() => {
            onFollow()
            onAction({ type: 'dispatch', id })
          }}
        >
          <Icon name="CornerUpRight" size={14} />
          指引方向
        </Button>
      )}
      <IconButton
        icon="X"
        iconSize={14}
        label="删除待发送消息"
        title={allowSteer ? `删除消息（${isMac() ? '⌘' : 'Ctrl+'}Z 撤销）` : '删除消息'}
        disabled={isFixed}
        onClick={() => props.onRemove(id)}
      />
      <FloatingMenu label="待发送消息操作" trigger={<Icon name="Ellipsis" size={14} />}>
        <div role="menu" aria-label="待发送消息操作">
          {menuEntries(props).map(({ label, disabled, operation }) => (
            <button
              key={label}
              type="button"
              role="menuitem"
              className="vrd-menu-item"
              disabled={disabled}
              onClick={() => {
                // Sending at once calls `onFollow` first, as the steering button does; the other
                // entries don't.
                if (operation.type === 'sendEditedNow') onFollow()
                onAction(operation)
              }}
            >
              {label}
            </button>
          ))}
        </div>
      </FloatingMenu>
    </>
  )
}

function menuEntries({ queue, item, index, busy, disabled, canSend, allowSteer = true }: QueueControlsProps) {
  const { id } = item
  const { items, paused } = queue
  const isFixed = isItemLocked(item) || busy
  const entry = (label: string, disabled: boolean, operation: ComposerOperation) => ({ label, disabled, operation })
  // `place` is an index in the present order, and the item lands before whatever stands there.
  // Past the end there is nothing, which gives null for the last position.
  const moveBefore = (place: number): ComposerOperation => ({ type: 'move', id, beforeId: items[place]?.id ?? null })
  // These depend on the composer's state and not on `isFixed`, which is true for an item being
  // edited and would disable them for good.
  const steering = [
    entry('转为草稿', disabled, { type: 'detachEdit' }),
    entry('立即发送', !canSend, { type: 'sendEditedNow' }),
  ]
  // Cancelling is offered without steering as well, so an edit can still be ended there.
  const whileEdited = [...(allowSteer ? steering : []), entry('取消编辑', busy, { type: 'cancelEdit' })]
  // Labels serve as React keys, so they must differ within one menu. Moving down needs `index +
  // 2`: in a, b, c, d, item b at index 1 goes before d at index 3 and so after c, whereas `index +
  // 1` would put it before c, where it already is.
  return [
    ...(queue.editingId === id ? whileEdited : []),
    paused ? entry('继续发送队列', busy, { type: 'resume' }) : entry('暂停队列', busy, { type: 'pause' }),
    entry('返回输入框编辑', isFixed, { type: 'edit', id }),
    entry('上移', isFixed || index === 0, moveBefore(index - 1)),
    entry('下移', isFixed || index === items.length - 1, moveBefore(index + 2)),
  ]
}
