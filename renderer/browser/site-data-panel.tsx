/*
 * A dialog with two separate concerns: the zoom of the active tab, and clearing stored data for
 * one site or for all. The zoom isn't kept here; each click sends a new factor and the percentage
 * follows the task's state. The scope for clearing is local state, offered from the active tab's
 * origin and the one already chosen, and is sent only after the user confirms.
 */
import { useState } from 'react'
import { findWebOrigin, zoomRange } from '../../common/browser/index.ts'
import { useStore } from '../base/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  IconButton,
  NativeSelect,
} from '../ui/index.ts'
import { type BrowserChromeStore, selectActiveTab } from './browser-chrome-store.ts'

/**
 * A zoom factor, not a percentage: one step takes 1 to 1.1, shown as 110%.
 */
const zoomStep = 0.1

export function SiteDataPanel({ store, onClose }: { store: BrowserChromeStore; onClose: () => void }) {
  const tabOrigin = useStore(store, state => findWebOrigin(selectActiveTab(state)?.url ?? ''))
  // The choice stays when the page moves on, or else one site's clearing would silently become that of all.
  const [origin, setOrigin] = useState('')
  // Keeps the chosen origin on offer after the tab has moved to another site, or the select would
  // have no option for its value. If a.org is chosen and the tab is now at b.org, both are listed;
  // if they are the same, the Set leaves one, and the filter drops empty values.
  const origins = [...new Set([origin, tabOrigin])].filter(Boolean)

  // The option for all sites has an empty value, which is sent as an undefined origin. Declining
  // the confirmation sends nothing.
  function clear() {
    if (!window.confirm('清除所选网页数据？相关网站将需要重新登录。')) return
    void store.send({ kind: 'clearData', origin: origin || undefined })
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>网页数据</DialogTitle>
        </DialogHeader>
        <ZoomControls store={store} />
        <DialogDescription>
          清除 Cookie 和网站存储会使相关网站退出登录。网页缓存和网站存储并非全部加密。
        </DialogDescription>
        <Field label="清除范围">
          {control => (
            <NativeSelect {...control} value={origin} onChange={event => setOrigin(event.target.value)}>
              <option value="">此账号的全部网站</option>
              {origins.map(one => (
                <option key={one}>{one}</option>
              ))}
            </NativeSelect>
          )}
        </Field>
        <DialogFooter>
          <Button variant="danger" onClick={clear}>
            清除网页数据
          </Button>
        </DialogFooter>
        <CloseButton label="关闭面板" data-slot="dialog-close" onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Steps count from the zoom that the task reports. From 0.7 a step up gives 0.7999999999999999,
 * which is sent as 0.8. The buttons clamp to zoomRange before rounding, so a zoom that lies less
 * than a step from a limit lands on that limit.
 */
function ZoomControls({ store }: { store: BrowserChromeStore }) {
  const tab = useStore(store, selectActiveTab)
  const zoom = tab?.zoom ?? 1
  const hasPage = tab?.kind === 'website'
  // Rounded, or else five steps down would stop a hair above the limit.
  const zoomTo = (factor: number) =>
    tab && store.send({ kind: 'zoom', tabId: tab.id, factor: Math.round(factor * 100) / 100 })

  return (
    <fieldset className="vrd-browser-zoom">
      <legend>网页缩放</legend>
      <IconButton
        label="缩小网页"
        icon="Minus"
        disabled={!hasPage || zoom <= zoomRange.least}
        onClick={() => zoomTo(Math.max(zoomRange.least, zoom - zoomStep))}
      />
      <Button variant="ghost" disabled={!hasPage} onClick={() => zoomTo(1)}>
        {Math.round(zoom * 100)}%
      </Button>
      <IconButton
        label="放大网页"
        icon="Plus"
        disabled={!hasPage || zoom >= zoomRange.most}
        onClick={() => zoomTo(Math.min(zoomRange.most, zoom + zoomStep))}
      />
    </fieldset>
  )
}
