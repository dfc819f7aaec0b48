import { isServiceId } from '../../../common/sharing/index.ts'
import type { ReceivedShareCardProps } from '../../base/index.ts'
import { CardFace } from '../parts/card-face.tsx'

/** A share in a conversation. Nothing of it is read before it is opened. */
export function ReceivedShareCard({ deliveryId, title, onOpen }: ReceivedShareCardProps) {
  return (
    <button
      type="button"
      className="vrd-share-card"
      data-slot="card"
      disabled={!isServiceId('delivery', deliveryId)}
      onClick={onOpen}
    >
      <CardFace title={title}>
        <small>分享内容</small>
      </CardFace>
    </button>
  )
}
