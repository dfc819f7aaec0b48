/*
 * Draws the selection mode of a ForwardStore: a bar that counts and acts on the selected messages,
 * and the share dialog that opens on the store's request. Both parts read the store and change it
 * only through its methods, so they needn't know of each other.
 */
import { useShareViews, useStore } from '../../base/index.ts'
import { Button } from '../../ui/index.ts'
import type { ForwardStore } from './forward-store.ts'
import './forward-bar.css'

interface ForwardBarProps {
  forwarding: ForwardStore
  offersAll?: boolean
  offersMerged?: boolean
}

export function ForwardBar({ forwarding, offersAll, offersMerged }: ForwardBarProps) {
  const { selection } = useStore(forwarding)
  // An absent selection means that the mode is off. An empty one keeps the bar, with its forward
  // buttons disabled.
  if (!selection) return null
  const disabled = selection.length === 0
  return (
    <fieldset className="vrd-tools collaboration-forward-bar" aria-label="转发所选消息">
      <b className="vrd-spacer">{`已选 ${selection.length} 条`}</b>
      {offersAll && (
        <Button size="sm" variant="ghost" onClick={() => forwarding.toggleAll()}>
          全选
        </Button>
      )}
      <Button size="sm" variant="ghost" onClick={() => forwarding.endSelection()}>
        取消
      </Button>
      <Button size="sm" disabled={disabled} onClick={() => forwarding.openForwardDialog(selection)}>
        逐条转发
      </Button>
      {offersMerged && (
        <Button size="sm" disabled={disabled} onClick={() => forwarding.openForwardDialog(selection, 'merged')}>
          合并转发
        </Button>
      )}
    </fieldset>
  )
}

export function ForwardDialog({ forwarding }: { forwarding: ForwardStore }) {
  const { ShareDialog } = useShareViews()
  const { request } = useStore(forwarding)
  // The dialog is mounted only while there is a request. Closing it clears the request and leaves
  // the selection as it was.
  return request ? <ShareDialog direct={request} onClose={() => forwarding.closeForwardDialog()} /> : null
}
