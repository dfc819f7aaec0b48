/*
 * Shows one local HTML file or website in a guest and reports its state. `open` sets up the
 * partition, whose callbacks decide on navigations and requests and serve the files of a local
 * page. The guest's events update the error, the notices and the reading flag, and `emit` then
 * tells the whole state, as long as the preview is valid. `close` ends the serving, captures the
 * reading position and clears the partition.
 */
import type { LocalPreviewBounds, LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import type {
  Guest,
  GuestNavigation,
  GuestRequest,
  Guests,
  Partition,
  SiteRequest,
  SiteResponse,
} from '../../../shell/index.ts'
import { checkWebsiteUrl, findUrlProblem } from './preview-request.ts'
import { type LocalHtmlPreviewServer, previewScheme } from './preview-server.ts'
import { captureReadingPositions, restoreReadingPositions } from './reading-position.ts'
import { describeResourceFailure, ResourceNoticeList } from './resource-notices.ts'
import { isHtmlPath } from './resource-rules.ts'

export interface PreviewSource {
  startUrl: string
  /** Absent for a website. */
  local?: { projectId: string; server: LocalHtmlPreviewServer; savedPosition: unknown }
}

interface OpenPreviewDependencies extends PreviewSource {
  id: string
  isValid(): boolean
  tell(state: LocalPreviewState): void
  /** The guest has gone, as with the window's page. */
  onLost(): void
}

const stoppedText = '页面已停止，可刷新或返回源码。'
/**
 * Makes a link within the page, such as `page.html#part`, equal to the page's own address.
 */
const withoutQuery = (url: string) => url.replace(/[?#].*/s, '')

/** One page in a partition of its own, which may do nothing but show itself. */
export class OpenPreview {
  private partition: Partition | undefined
  private guest: Guest | undefined
  /** A new one for each document, so it also tells whether another has begun to load. */
  private notices = new ResourceNoticeList()
  /**
   * True once the scroll position has been restored. A capture before that could replace the saved
   * position with the top of the page.
   */
  private readingReady = false
  private error: string | undefined

  constructor(private readonly dependencies: OpenPreviewDependencies) {}

  async open(guests: Guests, bounds: () => LocalPreviewBounds): Promise<void> {
    const { isValid, startUrl } = this.dependencies
    this.partition = await guests.openPartition({
      name: `vrd-browser-${newId()}`,
      lasting: false,
      contentPolicy: "worker-src 'none'",
      answerDialog: () => ({ accepted: false }),
      // Once the preview is closed or the account has changed, each navigation and request is
      // refused.
      allowNavigation: navigation => isValid() && this.allowNavigation(navigation),
      allowRequest: request => isValid() && this.allowRequest(request),
      site: { scheme: previewScheme, handler: request => this.serve(request) },
    })
    // A `close` during the wait found no partition to clear, so it has to be done here.
    if (!isValid()) return this.partition.close()
    this.guest = this.partition.createGuest()
    // Listeners and bounds come before the load, so that no event is missed and the page starts
    // out at its proper size.
    this.follow(this.guest)
    this.place(bounds())
    this.guest.load(startUrl)
  }

  place(bounds: LocalPreviewBounds): void {
    const isVisible = bounds.width > 0 && bounds.height > 0
    // A hidden page keeps its size, and with it its layout and scroll.
    if (isVisible) this.guest?.setBounds(bounds)
    this.guest?.setVisible(isVisible)
  }

  go(direction: 'back' | 'forward'): void {
    // A local preview stays on its one file. Links to others are offered to the window instead.
    if (this.dependencies.local) return
    if (direction === 'back') this.guest?.goBack()
    else this.guest?.goForward()
  }

  /** Resolves to the reading position of a local page, without waiting for the partition to be cleared. */
  async close(): Promise<unknown> {
    const { guest, readingReady } = this
    const { local } = this.dependencies
    local?.server.revoke()
    // Hidden at once, because the capture below may take a while.
    guest?.setVisible(false)
    const position = local && guest && readingReady ? await captureReadingPositions(guest) : undefined
    // It is only in memory, so whatever can't be cleared ends with the browser.
    this.partition?.close().catch(() => {})
    // If nothing could be captured, the position from the last time stays in force.
    return position ?? local?.savedPosition
  }

  private follow(guest: Guest): void {
    const { events } = guest
    let wasLoading = false
    events.on('changed', () => {
      // Clears the error only when a load begins. Later changes during the same load, such as a
      // new title, leave it standing.
      if (guest.state.loading && !wasLoading) this.error = undefined
      wasLoading = guest.state.loading
      this.emit()
    })
    events.on('navigation-started', () => {
      this.readingReady = false
      this.notices = new ResourceNoticeList()
      this.emit()
    })
    // No rule is asked about this one address.
    events.on('navigated', ({ url }) => url === 'about:blank' && this.fail(stoppedText))
    events.on('dom-ready', () => this.restorePosition(guest))
    events.on('load-failed', () => this.fail('页面加载失败，请检查网址或文件后重试。'))
    events.on('crashed', () => this.fail(stoppedText))
    events.on('destroyed', () => this.dependencies.onLost())
  }

  private async restorePosition(guest: Guest): Promise<void> {
    const { notices } = this
    const saved = this.dependencies.local?.savedPosition
    // A page that can't be scrolled back starts at its top.
    if (saved) await restoreReadingPositions(guest, saved).catch(() => {})
    // If another navigation began during the restoring, the flag belongs to the new document and
    // stays false.
    if (notices === this.notices) this.readingReady = true
  }

  private allowRequest({ url, resourceType }: GuestRequest): boolean {
    const { local } = this.dependencies
    // The slash matters: without it, a longer host that begins with the same characters would
    // match too.
    if (local && url.startsWith(`${local.server.origin}/`)) return true
    // A local page may fetch pictures or scripts from the web, but its main frame loads from its
    // own server only.
    return !(local && resourceType === 'mainFrame') && /^(https?|wss?|data|blob):/.test(url)
  }

  private allowNavigation({ url, isMainFrame }: GuestNavigation): boolean {
    const { local, startUrl } = this.dependencies
    // Frames within a website may go anywhere that `allowRequest` lets them. The page itself needs
    // an address without a problem.
    if (!local) return !isMainFrame || !findUrlProblem(url)
    if (!isMainFrame) return false
    if (withoutQuery(url) === startUrl) return true
    // The answer is needed now, while finding the linked file takes time. So the navigation is
    // refused and the link offered separately; `offerLink` catches its own errors.
    void this.offerLink(url, local)
    return false
  }

  private async offerLink(url: string, { projectId, server }: NonNullable<PreviewSource['local']>): Promise<void> {
    const isWebsite = /^https?:/.test(url)
    try {
      if (isWebsite) return this.emit({ kind: 'website', url: checkWebsiteUrl(url) })
      const { relativePath } = await server.pathFor(new URL(url))
      // A link to a file of another kind is dropped without an error.
      if (isHtmlPath(relativePath)) this.emit({ kind: 'localHtml', projectId, path: relativePath })
    } catch {
      this.fail(isWebsite ? '链接网址无效。' : '链接文件不可用或位于项目之外。')
    }
  }

  private async serve(request: SiteRequest): Promise<SiteResponse> {
    const { local, isValid } = this.dependencies
    if (!local || !isValid()) return { status: 410 }
    // Remembers which document asked. A failure that comes back after the next navigation must not
    // be listed under the new page.
    const { notices } = this
    const response = await local.server.response(request)
    // Chromium asks for an icon by itself.
    const isIcon = request.resourceType === 'other' && request.url === `${local.server.origin}/favicon.ico`
    if (response.status < 400 || isIcon || notices !== this.notices) return response
    // A repeated failure doesn't change the list, so nothing is told.
    if (notices.add(describeResourceFailure(request, response))) this.emit()
    return response
  }

  private fail(error: string): void {
    // Stays in each state told from now on, until the next load begins.
    this.error = error
    this.emit()
  }

  private emit(target?: LocalPreviewTarget): void {
    const { id, local, isValid, tell } = this.dependencies
    if (!this.guest || !isValid()) return
    const { url, title, loading, canGoBack, canGoForward } = this.guest.state
    tell({
      id,
      url: local ? '' : url,
      title,
      loading,
      back: canGoBack,
      forward: canGoForward,
      error: this.error,
      ...(target && { target }),
      resourceFailures: [...this.notices.items],
      resourceFailuresTruncated: this.notices.truncated,
    })
  }
}
