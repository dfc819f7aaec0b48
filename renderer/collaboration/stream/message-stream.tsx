/*
 * Draws the messages of an open conversation as a virtual list and keeps what surrounds it in
 * step: loading states, the jump button, the message menu, a viewed share and the copy toast.
 * Messages come from the chat store; `useMessageMetadata` turns them into the items that are
 * listed. Scrolling, read marks and located messages go through `useStreamScroll`. Most of this
 * depends on `visible`, so a hidden stream shows no menu and reports no reading presence.
 */
import { type Ref, useImperativeHandle, useState } from 'react'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import type { ShareRecipient } from '../../../common/sharing/index.ts'
import { useMinuteClock, useReadingPresence, useStableCallback, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { IconButton } from '../../ui/index.ts'
import type { ReadCursor } from '../conversation/read-marker.ts'
import type { OpenConversation } from '../conversation/use-conversation.ts'
import { useMessageMetadata } from '../history/use-message-metadata.ts'
import type { MenuRequest, MessageHost } from '../rows/message-host.ts'
import { MessageMenu } from '../rows/message-menu.tsx'
import { MessageRow } from '../rows/message-row.tsx'
import { OutgoingShares } from './outgoing-shares.tsx'
import { useStreamScroll } from './use-stream-scroll.ts'
import { useViewedShare } from './use-viewed-share.tsx'
import { type LocateRequest, VirtualMessageList } from './virtual-message-list.tsx'
import './stream.css'

export interface MessageStreamHandle {
  /** After a pin or a discussion has changed elsewhere. */
  refreshMetadata(): void
}

interface MessageStreamProps {
  ref?: Ref<MessageStreamHandle>
  open: OpenConversation
  /** Keep it the same object while nothing in it changes: another one draws every row again. */
  host: MessageHost
  accountRevision: number
  /** The messages are on screen, and nothing lies over them. */
  visible: boolean
  locate?: LocateRequest
  /** False while the user has marked the conversation unread, or that isn't known yet. */
  mayMarkRead: boolean
  /**
   * Handed to `useStreamScroll` together with `mayMarkRead`; nothing here calls it directly.
   */
  onRead: (cursor: ReadCursor) => void
  /** A share has reached a friend with whom there was no conversation yet. */
  onOpenedByShare?: () => Promise<void>
  /** Stands in a conversation without messages. */
  emptyText: string
  /** As whom a share names this conversation. */
  recipient: ShareRecipient
}

/** The scrolling messages of one conversation, direct or group, with their menu. Another conversation needs another `key`. */
export function MessageStream(props: MessageStreamProps) {
  const { open, host, visible, mayMarkRead, onRead } = props
  const { chat, views, viewport } = open
  const { conversation } = chat
  const { translate } = useMessages('collaboration')
  const { messages, loading, loadingOlder, failure } = useStore(chat)
  const { metadata, items, refresh } = useMessageMetadata(conversation, messages, visible, views)
  useImperativeHandle(props.ref, () => ({ refreshMetadata: refresh }), [refresh])
  // Items can be fewer than messages while some still wait to be listed: 20 messages with 15 items
  // aren't complete. An empty conversation doesn't count as complete either.
  const isComplete = !loading && items.length > 0 && items.length === messages.length
  const scroll = useStreamScroll(open, { visible, isComplete, mayMarkRead, onRead })
  const now = useMinuteClock()
  const [menu, setMenu] = useState<MenuRequest>()
  // Every row receives this function, so it keeps its identity; a new one on each render would
  // give all rows a changed prop.
  const openMenu = useStableCallback((request: MenuRequest) => setMenu(request))
  // The menu keeps just the id and looks its message up on each render, so it shows the current
  // version and loses its target when the message goes or the stream is hidden.
  const menuMessage = visible ? messages.find(message => message.message_id === menu?.messageId) : undefined
  // React allows setting state while rendering if the condition then turns false, as it does here.
  // Without this the menu would come back as soon as the stream is visible again.
  if (menu && !menuMessage) setMenu(undefined)
  const share = useViewedShare(messages, visible, host.principal.id)
  // An empty conversation reports no presence, even on screen.
  useReadingPresence(props.accountRevision, conversation.id, visible && messages.length > 0)

  // A row gets the time of the message before it, which is undefined when there is none.
  const drawRow = (message: CollaborationMessage, previous: CollaborationMessage | undefined) => (
    <MessageRow
      conversation={conversation}
      host={host}
      message={message}
      now={now}
      previousTime={previous?.created_at}
      metadata={metadata[message.message_id]}
      onMenu={openMenu}
      onOpenShare={share.open}
    />
  )
  // With no items, the skeleton stands in while loading or while messages wait to be listed. The
  // empty text needs a finished load without messages or failure, so a failed first load shows
  // neither. The jump button, menu and toast lie outside the scrolling element and don't move with
  // it.
  return (
    <div className="collaboration-stream-frame">
      <div role="status" className="collaboration-history-status">
        {loadingOlder && <span>{translate('direct.loadingHistory')}</span>}
      </div>
      <div
        ref={viewport}
        role="log"
        className="collaboration-stream"
        aria-label={translate(conversation.kind === 'group' ? 'group.messageStream' : 'messageStreamLabel')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
        tabIndex={0}
        onScroll={scroll.onScroll}
        onWheel={scroll.onWheel}
      >
        {items.length > 0 && (
          <VirtualMessageList
            items={items}
            viewport={viewport}
            follower={chat}
            reading={views.getReading(conversation)}
            locate={props.locate}
            onReading={position => views.updateReading(conversation, position)}
            onLocated={scroll.onLocated}
            onSettled={scroll.updateScrollState}
          >
            {drawRow}
          </VirtualMessageList>
        )}
        {items.length === 0 && (loading || messages.length > 0) && (
          <MessageSkeleton label={translate('direct.loadingMessages')} />
        )}
        {messages.length === 0 && !loading && !failure && (
          <p className="collaboration-stream-note">{props.emptyText}</p>
        )}
        <OutgoingShares open={open} to={props.recipient} onOpenedByShare={props.onOpenedByShare} />
      </div>
      {scroll.offersJump && (
        <IconButton
          variant="secondary"
          className="collaboration-jump"
          icon="ArrowDown"
          label={translate('direct.jumpToLatest')}
          onClick={() => chat.jumpToLatest()}
        />
      )}
      {menu && menuMessage && (
        <MessageMenu
          chat={chat}
          host={host}
          request={menu}
          message={menuMessage}
          pin={metadata[menu.messageId]?.pin}
          onChanged={refresh}
          onClose={() => setMenu(undefined)}
        />
      )}
      {share.viewer}
      <CopyToast feedback={host.feedback} />
    </div>
  )
}

/**
 * The label is hidden from sight but is there for screen readers, since the bars carry no text.
 */
function MessageSkeleton({ label }: { label: string }) {
  return (
    <div role="status" className="collaboration-skeleton vrd-when-slow">
      <span className="vrd-visually-hidden">{label}</span>
      <span className="vrd-skeleton" />
      <span className="vrd-skeleton" />
      <span className="vrd-skeleton" />
    </div>
  )
}

function CopyToast({ feedback }: Pick<MessageHost, 'feedback'>) {
  const { translate } = useMessages('collaboration')
  // Selects the count alone, so other changes in the feedback don't matter to the toast.
  const copies = useStore(feedback, state => state.copies)
  // Zero means that nothing has been copied yet. After that the count is the key, so going from 1
  // to 2 replaces the paragraph with a new one instead of leaving the old toast in place.
  if (copies === 0) return null
  return (
    <p key={copies} role="status" className="collaboration-copy-toast">
      {translate('direct.messageCopied')}
    </p>
  )
}
