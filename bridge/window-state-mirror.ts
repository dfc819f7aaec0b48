import type { PushChannel } from '../common/bridge/index.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'

/** Keeps `data-platform` and `data-fullscreen` on the root element, so that styles can avoid the window's buttons. */
export function mirrorWindowState(link: PageLink, page: Document): void {
  let fullScreen = false

  function mirror() {
    // This script runs before the page has a root element.
    const root: HTMLElement | null = page.documentElement
    if (root) {
      root.dataset.platform = link.platform
      root.dataset.fullscreen = String(fullScreen)
    }
  }

  page.addEventListener('DOMContentLoaded', mirror, { once: true })
  link.on('vrd:window-fullscreen' satisfies PushChannel, value => {
    if (typeof value !== 'boolean') return
    fullScreen = value
    mirror()
  })
}
