import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../chromium/session.ts'
import type { DocumentReport } from '../../wire/guest-helper.ts'
import { blank } from '../new-guest.ts'
import { netError } from './net-errors.ts'
import type { PageOwner } from './page-owner.ts'

const errorPage = 'chrome-error:'

interface Navigation {
  loaderId: string | undefined
  url: string
  wasTold: boolean
}

/**
 * Turns what happens in a guest's main frame into its state and events. That a document has come is told by the shell's
 * script in it: for a pop-up's first one, Chromium's own events are missing.
 */
export class Loading {
  hasCrashed = false
  private next: Navigation | undefined
  /** The old document wants to stay. */
  private isContested = false
  /** What it would have to leave for, while the rules decide. */
  private contested: Navigation | undefined
  /** False for an error page and for the empty document that a pop-up begins with. */
  private tellsOfDocument = false
  private hasBlankEntry = false

  constructor(
    private readonly session: Session,
    private readonly guest: PageOwner,
    private readonly mainId: string,
  ) {}

  /** Meanwhile Chromium keeps all commands from the page. */
  get isNavigating(): boolean {
    return this.next !== undefined
  }

  get wantsToStay(): boolean {
    return this.contested !== undefined
  }

  /** `hasBlankEntry`: the history begins with a page that nobody should go back to. */
  start({ hasBlankEntry }: { hasBlankEntry: boolean }): void {
    const { events } = this.session
    this.hasBlankEntry = hasBlankEntry
    events.on('Page.frameStartedNavigating', started => this.begin(started))
    events.on('Page.frameStartedLoading', ({ frameId }) => this.setLoading(frameId, true))
    events.on('Page.frameStoppedLoading', ({ frameId }) => this.setLoading(frameId, false))
    events.on('Network.loadingFailed', failure => this.fail(failure))
    // In a guest, Chromium lets the page go without asking anybody.
    events.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.isContested = true
    })
    events.on('Inspector.targetCrashed', () => this.crash())
  }

  /** For the request of a new document, and for each of its redirects. */
  async mayGo(url: string, loaderId: string | undefined): Promise<boolean> {
    const { guest } = this
    const next = this.next && this.next.loaderId === loaderId ? this.next : { loaderId, url, wasTold: false }
    this.next = Object.assign(next, { url })
    if (this.isContested) {
      this.isContested = false
      this.contested = next
      const mayLeave = await guest.home.rules.allowLeaving({ closing: false }, guest, guest.documentGone)
      if (this.contested === next) this.contested = undefined
      if (!mayLeave) return false
    }
    if (this.next === next) {
      this.guest.change({ loading: true })
      this.tellOfStart(url)
    }
    return true
  }

  /** What a page only saves is asked for like its next document, but Chromium tells no end of it. */
  becomeDownload(): void {
    if (!this.next || this.next.loaderId) return
    this.next = undefined
    this.guest.change({ loading: false })
  }

  hear(report: DocumentReport): void {
    if (report.kind === 'document') this.commit(this.address(report.url), report.status)
    else if (this.tellsOfDocument) this.tellOfDocument(report)
  }

  moveInPage({ frameId, url: chromiumUrl }: Protocol.Page.NavigatedWithinDocumentEvent): void {
    const url = this.address(chromiumUrl)
    const isMainFrame = frameId === this.mainId
    if (isMainFrame) this.guest.change({ url })
    this.guest.tell('navigated-in-page', { url, isMainFrame })
    this.readHistory()
  }

  private address(chromiumUrl: string): string {
    return this.guest.home.site?.fromChromium(chromiumUrl) ?? chromiumUrl
  }

  private begin({ frameId, loaderId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    if (frameId !== this.mainId || /samedocument/i.test(navigationType)) return
    this.next = { loaderId, url: this.address(url), wasTold: false }
  }

  /** A document that comes from no server is told of late, since nobody was asked before. */
  private tellOfStart(url: string): void {
    if (this.next?.wasTold) return
    if (this.next) this.next.wasTold = true
    this.guest.tell('navigation-started', url)
  }

  private commit(url: string, status: number): void {
    const isPlaceholder = url === blank && this.next !== undefined && this.next.url !== blank
    this.hasCrashed = false
    this.tellsOfDocument = !isPlaceholder && !url.startsWith(errorPage)
    if (isPlaceholder) return
    this.readHistory({ isNewDocument: true })
    if (!this.tellsOfDocument) return
    this.tellOfStart(url)
    this.next = undefined
    this.isContested = false
    this.guest.change({ url, title: '' })
    this.guest.tell('navigated', { url, status })
  }

  private tellOfDocument(report: Exclude<DocumentReport, { kind: 'document' }>): void {
    const { guest } = this
    if (report.kind === 'title') {
      guest.change({ title: report.title })
      guest.tell('title', report.title)
    } else if (report.kind === 'favicons') {
      const urls = report.urls.map(url => this.address(url))
      guest.tell('favicons', urls)
    } else guest.tell(report.kind)
  }

  private fail({ requestId, errorText, canceled }: Protocol.Network.LoadingFailedEvent): void {
    if (requestId !== this.next?.loaderId) return
    const { url } = this.next
    const wasCalledOff = canceled || errorText === 'net::ERR_ABORTED'
    if (!wasCalledOff) this.tellOfStart(url)
    this.next = undefined
    this.isContested = false
    if (wasCalledOff) return
    this.guest.change({ url, title: '' })
    this.guest.tell('load-failed', { url, ...netError(errorText) })
  }

  private setLoading(frameId: string, loading: boolean): void {
    if (frameId === this.mainId) this.guest.change({ loading })
  }

  private crash(): void {
    this.hasCrashed = true
    this.next = undefined
    this.guest.change({ loading: false })
    this.guest.tell('crashed')
  }

  private readHistory({ isNewDocument = false } = {}): void {
    if (isNewDocument && this.hasBlankEntry) {
      this.hasBlankEntry = false
      this.session.post('Page.resetNavigationHistory')
    }
    this.session.send('Page.getNavigationHistory').then(
      ({ currentIndex, entries }) =>
        this.guest.change({ canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 }),
      // The next document is on its way, and will be asked.
      () => {},
    )
  }
}
