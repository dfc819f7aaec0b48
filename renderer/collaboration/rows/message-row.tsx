/*
 * Draws one entry of a conversation. `MessageRow` first decides whether a time line goes above the
 * message, then hands all its props either to the recall notice or to the standing message. Both
 * read who the user is and who the others are from `host`, and follow its stores, so a change of
 * the selection or of the recalled texts redraws them without new props. Clicks in selection mode
 * go to the forwarding store, while a request for a menu is passed up through `onMenu`, which gets
 * the message id, a point and a target.
 */
import { type MouseEvent, memo } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import {
  type CollaborationMessage,
  isRecalled,
  type MessageMetadata,
  ownAvatarPath,
} from '../../../common/collaboration/index.ts'
import { menuPointOf, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, Checkbox, Icon, openMenuByKey } from '../../ui/index.ts'
import { messageMenuTarget } from '../content/message-menu-target.ts'
import { isForwardable } from '../conversation/forward-store.ts'
import { stripStickerMarkers } from '../history/quotes.ts'
import { CollaborationAvatar } from '../parts/collaboration-avatar.tsx'
import { ConversationTime } from '../parts/conversation-time.tsx'
import { formatExactCollaborationTime, formatFullCollaborationTime } from '../parts/times.ts'
import { MessageContent } from './message-content.tsx'
import type { MenuRequest, MessageHost } from './message-host.ts'
import './rows.css'

/**
 * Five minutes, or 300,000 ms. The comparison includes the limit, so a gap of exactly this length
 * gets a time line.
 */
const timeLineAfterMs = 5 * 60_000

export interface MessageRowProps {
  conversation: ConversationRef
  host: MessageHost
  message: CollaborationMessage
  /**
   * While this is undefined the row shows neither the pin mark nor the discussion button.
   */
  metadata: MessageMetadata | undefined
  /**
   * Without a previous time, any message whose own time can be read gets a time line.
   */
  previousTime: string | undefined
  /**
   * Only the time line uses it, but `memo` compares it as well, so each new value redraws the row.
   */
  now: number
  onMenu: (request: MenuRequest) => void
  onOpenShare: (card: CollaborationMessage) => void
}

/**
 * `memo` compares props by identity. A callback made anew on each render of the parent would make
 * every row draw again.
 */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, previousTime, now } = props
  return (
    <>
      {needsTimeLine(message.created_at, previousTime) && (
        <ConversationTime className="collaboration-message-time" value={message.created_at} now={now} />
      )}
      {isRecalled(message) ? <RecallNotice {...props} /> : <StandingMessage {...props} />}
    </>
  )
})

/**
 * After a message at 10:00, one at 10:04 gets no line and one at 10:05 does. One at 00:01 after
 * 23:59 gets a line too, because the local dates differ. An unreadable time gets none. An
 * unreadable or absent previous time becomes an invalid date, whose text differs from that of
 * every real day.
 */
function needsTimeLine(value: string, previousValue = ''): boolean {
  const time = new Date(value)
  const previous = new Date(previousValue)
  if (Number.isNaN(Number(time))) return false
  return time.toDateString() !== previous.toDateString() || Number(time) - Number(previous) >= timeLineAfterMs
}

function StandingMessage(props: MessageRowProps) {
  const { conversation, host, message, metadata, onMenu } = props
  const { translate } = useMessages('collaboration')
  const { forwarded_from: source, created_at: time } = message
  const isOwn = message.sender_principal_id === host.principal.id
  // The user's own name and picture come from the principal, without a lookup. An empty avatar
  // path falls back like a missing one because of `||`.
  const sender = isOwn
    ? { name: host.principal.display_name, avatarPath: host.principal.avatar_path || ownAvatarPath }
    : host.personOf(message.sender_principal_id)
  // Where the author isn't shown, the name is still written for screen readers further down.
  const showsAuthor = conversation.kind === 'group' && !isOwn
  // Absent outside selection mode.
  const isSelected = useStore(host.forwarding, ({ selection }) => selection?.includes(message.message_id))
  // In selection mode an unselected row has `false`, so the test must be for undefined. An empty
  // selection still counts as selecting.
  const isSelecting = isSelected !== undefined

  // Runs in the capture phase and stops the event there, so a click on a button or picture inside
  // the row selects the message and doesn't also open something. The checkbox has no handler of
  // its own and just shows the store's state.
  function select(event: MouseEvent) {
    event.stopPropagation()
    host.forwarding.toggleForwardSelection(message.message_id, { range: event.shiftKey })
  }

  // The browser's own menu is prevented before the check for selection mode, so that no menu at
  // all appears while messages are being selected.
  function openMenu(event: MouseEvent<HTMLElement>) {
    event.preventDefault()
    if (isSelecting) return
    const { currentTarget: row, target } = event
    // The menu key on the row itself means its picture or file, where it has one.
    const hit = (target === row && event.button !== 2 && row.querySelector('[data-file-ref-index] button')) || target
    // The point is measured at the element that the event hit, even when the menu is about the
    // row's first file button.
    const at = menuPointOf(event, target instanceof Element ? target : row)
    onMenu({ messageId: message.message_id, at, target: messageMenuTarget(hit) })
  }

  // React writes `false` into a data attribute as text, so `|| undefined` is needed to leave the
  // attribute out. While selecting, the row also leaves the tab order.
  return (
    <article
      className="collaboration-message-row"
      data-own={isOwn || undefined}
      title={formatFullCollaborationTime(time)}
      data-selecting={isSelecting || undefined}
      tabIndex={isSelecting ? undefined : 0}
      onClickCapture={isSelecting ? select : undefined}
      onContextMenu={openMenu}
      onKeyDown={openMenuByKey}
    >
      {isSelecting && (
        <Checkbox
          aria-label={`选择消息 ${message.sequence_no}`}
          checked={isSelected}
          disabled={!isForwardable(message)}
        />
      )}
      <CollaborationAvatar compact self={isOwn} name={sender.name} avatarPath={sender.avatarPath} />
      <div className="collaboration-message-main">
        {!showsAuthor && <span className="vrd-visually-hidden">{sender.name}</span>}
        {(showsAuthor || source || metadata?.pin?.pinned) && (
          <header>
            {metadata?.pin?.pinned && (
              <span role="img" aria-label="已 Pin">
                <Icon name="Pin" size={12} />
              </span>
            )}
            {showsAuthor && <span>{sender.name || translate('group.member')}</span>}
            {source && (
              <span>{`转发自 ${source.author ?? ''} · ${formatExactCollaborationTime(source.created_at ?? '')}`}</span>
            )}
          </header>
        )}
        <MessageContent {...props} />
        {host.onDiscuss && metadata && metadata.discussion_count > 0 && (
          <Discussion metadata={metadata} onOpen={() => host.onDiscuss?.(message)} />
        )}
        <time className="vrd-visually-hidden" dateTime={time}>
          {formatFullCollaborationTime(time)}
        </time>
      </div>
    </article>
  )
}

/**
 * Drawn only for a count above zero. The latest entry can still be missing, and then the button
 * shows the count alone.
 */
function Discussion({ metadata, onOpen }: { metadata: MessageMetadata; onOpen: () => void }) {
  const { discussion_count: count, discussion_latest: latest } = metadata
  return (
    <button type="button" className="collaboration-discussion" onClick={onOpen}>
      <b>{count} 条讨论</b>
      {latest && <span>{`${latest.author}：${stripStickerMarkers(latest.body)}`}</span>}
    </button>
  )
}

function RecallNotice({ conversation, host, message }: MessageRowProps) {
  const { translate } = useMessages('collaboration')
  const { recalledTexts, feedback } = host
  const { message_id: id, sender_principal_id: senderId } = message
  // The text is kept by conversation and message id. Once it is removed the store tells this
  // component, and the button goes away.
  const text = useStore(recalledTexts, () => recalledTexts.get(conversation.id, id))
  // An empty name in a group falls back to the general word for a member. A direct conversation
  // needs no lookup, as there is just one other person.
  const author = conversation.kind === 'direct' ? '对方' : host.personOf(senderId).name || translate('group.member')

  // The stored text is removed only after the host has accepted it. If `onRestoreText` declines,
  // the text and its button stay for another try.
  function editAgain() {
    if (!text || !host.onRestoreText(text)) return
    recalledTexts.remove(conversation.id, id)
    feedback.showError('')
  }

  return (
    <p role="note" className="collaboration-recall" aria-label="消息已撤回">
      {senderId === host.principal.id ? '你撤回了一条消息' : `${author}撤回了一条消息`}
      {text && (
        <Button variant="ghost" size="sm" onClick={editAgain}>
          重新编辑
        </Button>
      )}
    </p>
  )
}
