import { type SyntheticEvent, useState } from 'react'
import { isServiceId } from '../../../common/sharing/index.ts'
import type { ReceivedShareCardProps } from '../../base/index.ts'
import { CardFace } from '../parts/card-face.tsx'
import { ShareViewer } from './share-viewer.tsx'

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** A share in a conversation. Nothing of it is read before it is opened. */
export function ReceivedShareCard({ deliveryId, title, canRevoke }: ReceivedShareCardProps) {
  const [openId, setOpenId] = useState<string>()
  return (
    <>
      <button
        type="button"
        className="vrd-share-card"
        data-slot="card"
        disabled={!isServiceId('delivery', deliveryId)}
        onClick={() => setOpenId(deliveryId)}
      >
        <CardFace title={title}>
          <small>分享内容</small>
        </CardFace>
      </button>
      {openId === deliveryId && (
        // React hands the dialog's events up to the message's row and its list, which would open a menu or load a page.
        // biome-ignore lint/a11y/noStaticElementInteractions: nobody sees it.
        <div hidden onContextMenu={stop} onWheel={stop}>
          <ShareViewer deliveryId={deliveryId} canRevoke={canRevoke} onClose={() => setOpenId(undefined)} />
        </div>
      )}
    </>
  )
}
