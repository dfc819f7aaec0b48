import { capturePanePosition, isLaidOut, type PanePosition, restorePanePosition } from '../../base/index.ts'

/** They let the conversation's own scroll keeper follow a resize. */
export interface ResizeListeners {
  onResizeStart?: () => void
  onResize?: () => void
  onResizeEnd?: () => void
}

const scrollPanes = `.vrd-workspace-content :is(
  .vrd-rendered-file, .vrd-table-scroll, .vrd-pdf-scroll, .vrd-local-image-viewport, .vrd-file-editor,
  .vrd-large-text, .vrd-app-panel, .vrd-apps-navigation, .vrd-sandbox-application
)`

/** Holds what is being read in the content's panes in its place, from the start of a resize to its end. */
export class ReadingPositionKeeper {
  listeners: ResizeListeners = {}
  private capture?: { body: HTMLElement; positions: PanePosition[] }
  private readonly observer = new ResizeObserver(() => this.restore())
  private frame = 0

  start(body: HTMLElement): void {
    cancelAnimationFrame(this.frame)
    if (this.capture) return
    const panes = [...body.querySelectorAll<HTMLElement>(scrollPanes)].filter(
      pane => pane.clientHeight > 0 && isLaidOut(pane),
    )
    this.capture = { body, positions: panes.map(capturePanePosition) }
    body.dataset.readingResize = 'true'
    this.listeners.onResizeStart?.()
    for (const pane of panes) {
      this.observer.observe(pane)
      if (pane.firstElementChild) this.observer.observe(pane.firstElementChild)
    }
  }

  restore(): void {
    if (!this.capture) return
    for (const position of this.capture.positions) restorePanePosition(position)
    this.listeners.onResize?.()
  }

  /** Viewers lay themselves out a frame after they were measured, so this holds on for two. */
  end(): void {
    if (!this.capture) return
    cancelAnimationFrame(this.frame)
    this.frame = requestAnimationFrame(() => {
      this.frame = requestAnimationFrame(() => {
        this.restore()
        this.drop()
        this.listeners.onResizeEnd?.()
      })
    })
  }

  drop(): void {
    cancelAnimationFrame(this.frame)
    this.observer.disconnect()
    this.capture?.body.removeAttribute('data-reading-resize')
    this.capture = undefined
  }
}
