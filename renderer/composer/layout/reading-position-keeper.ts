import { capturePanePosition, isLaidOut, type PanePosition, restorePanePosition } from '../../base/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'

const scrollPanes = `.vrd-workspace-content :is(
  .vrd-rendered-file, .vrd-table-scroll, .vrd-pdf-scroll, .vrd-local-image-viewport, .vrd-file-editor,
  .vrd-large-text, .vrd-app-panel, .vrd-apps-navigation, .vrd-sandbox-application
)`

/** Holds what is being read in its place, from the start of a resize to its end. */
export class ReadingPositionKeeper {
  /** The conversation's, which keeps its own place. The panes beside it are looked for. */
  scroll?: TimelineScroll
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
    this.scroll?.beginResize()
    for (const pane of panes) {
      this.observer.observe(pane)
      if (pane.firstElementChild) this.observer.observe(pane.firstElementChild)
    }
  }

  restore(): void {
    if (!this.capture) return
    for (const position of this.capture.positions) restorePanePosition(position)
    this.scroll?.restore()
  }

  /** Viewers lay themselves out a frame after they were measured, so this holds on for two. */
  end(): void {
    if (!this.capture) return
    cancelAnimationFrame(this.frame)
    this.frame = requestAnimationFrame(() => {
      this.frame = requestAnimationFrame(() => {
        this.restore()
        this.drop()
        this.scroll?.endResize()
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
