import { useState } from 'react'
import { type CollaborationMessage, isRecalled } from '../../../common/collaboration/index.ts'
import { useShareViews } from '../../base/index.ts'

/** The viewer isn't drawn by its card: new messages push that out of the list while the share is being read. */
export function useViewedShare(messages: readonly CollaborationMessage[], visible: boolean, ownId: string) {
  const { ShareViewer } = useShareViews()
  const [card, setCard] = useState<CollaborationMessage>()
  const isGone = !visible || messages.some(message => message.message_id === card?.message_id && isRecalled(message))
  if (card && isGone) setCard(undefined)
  const viewer = card && (
    <ShareViewer
      deliveryId={card.share_delivery_id ?? ''}
      canRevoke={card.sender_principal_id === ownId}
      onClose={() => setCard(undefined)}
    />
  )
  return { open: setCard, viewer }
}
