/*
 * Draws the menu of one message at the point where it was asked for. `useMenuItems` works out the
 * items from the message, the spot that was hit and what the host allows, with a falsy value for
 * those that don't apply. `MessageMenu` puts the rest in the order for the kind of conversation.
 * The work is done by `messageActions` or by the host. If the message is recalled while the menu
 * is open, a single notice replaces the items.
 */
import { Undo2 } from 'lucide-react'
import type { ComponentProps } from 'react'
import { isRecalled, type MessageMetadata } from '../../../common/collaboration/index.ts'
import { PointMenu, PointMenuItem, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { canSaveToDrive } from '../content/file-transfers.ts'
import { isForwardable } from '../conversation/forward-store.ts'
import { messageFileEntries } from '../history/file-entries.ts'
import { useRecallWindow } from '../history/recall-window.ts'
import { type MessageActionDependencies, messageActions, messagePreviewText, recallOffText } from './message-actions.ts'
import type { MenuRequest } from './message-host.ts'

interface MessageMenuProps extends MessageActionDependencies {
  request: MenuRequest
  pin: MessageMetadata['pin']
  onClose: () => void
}

type Item = ComponentProps<typeof PointMenuItem>

/**
 * The order on screen for each kind of conversation. `group` must name every item, because the
 * result type of `useMenuItems` is made from it; a name found in `direct` alone would fail the
 * type check.
 */
const orders = {
  direct: ['copyImage', 'open', 'download', 'copy', 'pin', 'recall', 'quote', 'forward', 'select', 'save'],
  group: ['copy', 'copyImage', 'pin', 'recall', 'quote', 'open', 'download', 'save', 'forward', 'select', 'discuss'],
} as const

export function MessageMenu(props: MessageMenuProps) {
  const { chat, request, message, onClose } = props
  const { translate } = useMessages('collaboration')
  // Worked out for a recalled message too, though its items aren't drawn: the call contains hooks,
  // which must run on every render.
  const items = useMenuItems(props)
  // While the menu was open: a recalled message has none.
  const isGone = isRecalled(message)
  return (
    <PointMenu
      // Its focused item has gone with the others.
      key={String(isGone)}
      label={translate('direct.messageActions')}
      at={request.at}
      anchor={request.target.anchor}
      onClose={onClose}
    >
      {isGone && (
        <PointMenuItem aria-disabled onClick={onClose}>
          消息已撤回
        </PointMenuItem>
      )}
      {!isGone &&
        orders[chat.conversation.kind].map(name => {
          const item = items[name]
          return item && <PointMenuItem key={name} {...item} />
        })}
    </PointMenu>
  )
}

/** An item that doesn't apply to the message, or to what was hit in it, is missing. */
function useMenuItems(props: MessageMenuProps): Record<(typeof orders.group)[number], Item | false | undefined> {
  const { chat, host, message, pin, request } = props
  const { target } = request
  const { translate } = useMessages('collaboration')
  const actions = messageActions(props, translate)
  const canRecall = useRecallWindow(message, host.principal.id)
  // The feedback is shared by the pane, so any action that runs through it blocks a save, not just
  // one on this message.
  const isActing = useStore(host.feedback, ({ running }) => running > 0)
  // Missing `tools` count as off. The item is then still listed, with a label and a title that say
  // why it won't work.
  const isRecallOn = host.tools?.message_recall === true
  const isDirect = chat.conversation.kind === 'direct'
  // A direct message without references is its own entry, also one that is no file.
  const files = ['text', 'share_card'].includes(message.message_type) ? [] : messageFileEntries(message)
  // A direct message offers its first entry wherever it was hit. A group message offers the entry
  // whose index was hit: with 0, 1 and 2, a hit on 1 makes `open`, `download` and `save` act on
  // the second file. If none matches, these three are missing.
  const file = isDirect ? files[0] : files.find(entry => entry.gallery_ref_index === target.refIndex)
  // What `copy` puts on the clipboard. For a direct message without a preview text it is empty,
  // which removes the item below. A group message falls back to its body, then to the title of the
  // file that was hit or else of the first one, then to a fixed word, so it has something to copy
  // in any case.
  const text =
    messagePreviewText(message) ??
    (isDirect ? '' : message.body || (file ?? files[0])?.object_ref?.safe_title || '[文件]')

  return {
    copy: !target.imageTarget &&
      text !== '' && { icon: 'Copy', children: translate('direct.copyMessage'), onClick: () => actions.copyText(text) },
    copyImage: target.imageTarget && { icon: 'Copy', children: '复制图片', onClick: () => actions.copyImage(target) },
    open: file && !target.imageTarget && { icon: 'Eye', children: '打开／预览', onClick: () => host.onOpenFile(file) },
    download: file && { icon: 'Download', children: '保存到本地', onClick: () => actions.download(file) },
    save: file &&
      canSaveToDrive(file) && {
        icon: 'CloudUpload',
        children: translate('direct.saveToLibrary'),
        disabled: isActing,
        // `file` is the entry that was hit, so a group message with several files saves just that
        // one.
        onClick: () => actions.saveToDrive(file),
      },
    pin: host.tools?.message_pins === true && {
      icon: 'Pin',
      children: pin?.pinned ? '取消 Pin' : 'Pin 消息',
      disabled: pin?.pinned && !pin.can_unpin,
      onClick: () => actions.togglePin(pin),
    },
    recall: canRecall && {
      icon: Undo2,
      children: isRecallOn ? '撤回' : '撤回（服务未开启）',
      ...(!isRecallOn && { 'aria-disabled': true, title: recallOffText }),
      onClick: actions.recall,
    },
    quote: { icon: 'Quote', children: '引用', onClick: actions.quote },
    forward: host.mayForward && {
      icon: 'CornerUpRight',
      children: translate('direct.forwardMessage'),
      disabled: !isForwardable(message),
      // The store takes a list of ids, here with this one message in it.
      onClick: () => host.forwarding.openForwardDialog([message.message_id]),
    },
    select: host.mayForward && {
      icon: 'ListChecks',
      children: translate('direct.selectMessages'),
      // Unlike `forward`, this stays enabled for a message that can't be forwarded itself.
      onClick: () => host.forwarding.startForwardSelection(message.message_id),
    },
    discuss: host.onDiscuss && { icon: 'MessageCircle', children: '讨论', onClick: () => host.onDiscuss?.(message) },
  }
}
