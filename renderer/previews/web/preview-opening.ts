/*
 * Opens one page through the desktop for a fixed target and closes it when the view ends or the
 * page is stopped. Starting listens for page states first, then sends the open request with the
 * placeholder's bounds, and after a good answer keeps the bounds up to date. Requests and states
 * are matched by one id. Links and typed addresses are handed to the owner, as this store never
 * changes its target.
 */
import { createRef } from 'react'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { LocalPreviewRequest, LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { followPreviewBounds, previewBoundsOf } from './preview-bounds.ts'

interface PreviewOpeningDependencies {
  desktop: Pick<DesktopApi, 'browserPreview' | 'onBrowserPreview'>
  target: LocalPreviewTarget
  /** The page wants to go there. It never does so by itself. */
  onLink: (target: LocalPreviewTarget) => void
}

/** One page that the desktop lays over the placeholder, for as long as the view stands. */
export class PreviewOpening extends Store<{ page?: LocalPreviewState; openError?: string; stopped?: boolean }> {
  readonly placeholder = createRef<HTMLDivElement>()
  private readonly id = newId()

  constructor(private readonly dependencies: PreviewOpeningDependencies) {
    super({})
  }

  protected override onStart(): void {
    // Listening begins before the page is opened, so its earliest states aren't missed.
    this.endWithView(
      this.dependencies.desktop.onBrowserPreview(page => this.take(page)),
      () => void this.send({ kind: 'close', id: this.id }),
    )
    if (this.placeholder.current) void this.open(this.placeholder.current)
  }

  step(direction: 'back' | 'forward'): void {
    void this.send({ kind: direction, id: this.id })
  }

  stop(): void {
    // The state is set before the request goes out, so page states that still arrive are ignored,
    // and an opening that is under way finds out when its answer comes.
    this.set({ stopped: true, page: undefined })
    void this.send({ kind: 'close', id: this.id })
  }

  goTo(address: string): void {
    const url = websiteAddress(address)
    if (url) this.dependencies.onLink({ kind: 'website', url })
    else this.set({ openError: '请输入有效的 HTTP 或 HTTPS 网址。' })
  }

  private async open(placeholder: HTMLElement): Promise<void> {
    const { id } = this
    const { target } = this.dependencies
    const result = await this.send({ kind: 'open', id, target, bounds: previewBoundsOf(placeholder) })
    // The view may have ended or the page been stopped while the answer was awaited. The first
    // close may then have come too early, so it is sent again, and no bounds are followed.
    if (this.ended || this.state.stopped) await this.send({ kind: 'close', id })
    else if (!result.ok) this.set({ openError: result.message })
    else followPreviewBounds(placeholder, this.signal, bounds => void this.send({ kind: 'bounds', id, bounds }))
  }

  private take(page: LocalPreviewState): void {
    // States of other openings arrive here too and are told apart by id.
    if (page.id !== this.id || this.state.stopped) return
    this.set({ page })
    if (page.target) this.dependencies.onLink(page.target)
  }

  private send(request: LocalPreviewRequest) {
    return askDesktop(() => this.dependencies.desktop.browserPreview(request), '无法打开预览，请重试。')
  }
}

/** Nothing for a text that isn't the address of a website, or that holds a login. */
function websiteAddress(text: string): string | undefined {
  const address = /^[a-z][a-z\d+.-]*:/i.test(text) ? text : `https://${text}`
  // The URL constructor throws on text it can't parse, hence the check before it.
  const url = URL.canParse(address) ? new URL(address) : undefined
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}
