/*
 * Draws the share outbox card below the messages of an open conversation and puts confirmed shares
 * into the chat as forwarded messages. While the chat is following, a size change of the card
 * scrolls the viewport to its end.
 */
import { useEffect, useRef } from 'react'
import type { ShareRecipient } from '../../../common/sharing/index.ts'
import { useShareViews, useStore } from '../../base/index.ts'
import type { OpenConversation } from '../conversation/use-conversation.ts'

interface OutgoingSharesProps {
  open: OpenConversation
  to: ShareRecipient
  onOpenedByShare?: () => Promise<void>
}

export function OutgoingShares({ open: { chat, viewport }, to, onOpenedByShare }: OutgoingSharesProps) {
  const { ShareOutboxCard } = useShareViews()
  const { messages } = useStore(chat)
  const foot = useRef<HTMLDivElement>(null)

  // The list follows only its own rows, so a card that comes below them would stay out of sight.
  useEffect(() => {
    const sizes = new ResizeObserver(([entry]) => {
      // A card without height scrolls nothing, and a reader who has left the end keeps their
      // place.
      if (chat.following && entry?.contentRect.height)
        viewport.current?.scrollTo({ top: viewport.current.scrollHeight })
    })
    if (foot.current) sizes.observe(foot.current)
    return () => sizes.disconnect()
  }, [chat, viewport])

  return (
    <div ref={foot}>
      <ShareOutboxCard
        kind={to.kind}
        targetId={to.id}
        messageIds={messages.map(message => message.message_id)}
        onConfirmed={async (messageIds, signal) => {
          // A chat without an id is opened first; if that rejects, nothing is inserted.
          if (!chat.conversation.id) await onOpenedByShare?.()
          await chat.insertConfirmedForwards(messageIds, signal)
        }}
      />
    </div>
  )
}
