import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import type { Session } from '../../chromium/session.ts'
import type { EditCommand, FetchedResource, GuestInput } from '../../interface/guests.ts'
import type { GuestReport } from '../../wire/guest-helper.ts'
import type { Arrival, ArrivalKind } from '../arrivals.ts'
import { blank } from '../new-guest.ts'
import { Dialogs } from './dialogs.ts'
import { fetchResource } from './fetch-resource.ts'
import { Finder } from './finder.ts'
import { Frames } from './frames.ts'
import { watchHeartbeat } from './heartbeat.ts'
import { Loading } from './loading.ts'
import type { PageOwner } from './page-owner.ts'
import { Requests } from './requests.ts'

const applicationWorld = 'application'
const captureLimitMs = 10_000
/** A page that takes longer to say whether it may be closed is taken to hang. */
const unloadLimitMs = 2000

/** A guest's target, with everything that watches it. */
export class GuestPage {
  readonly session: Session
  readonly frames: Frames
  readonly loading: Loading
  readonly dialogs: Dialogs
  readonly finder: Finder
  private readonly requests: Requests
  private readonly stopHeartbeat: () => void
  private isStarted = false

  constructor(
    private readonly arrival: Arrival,
    private readonly guest: PageOwner,
  ) {
    const { session } = arrival
    this.session = session
    this.frames = new Frames(session, guest.home.options)
    this.loading = new Loading(session, guest, this.frames.mainId)
    this.dialogs = new Dialogs(session, guest)
    this.finder = new Finder(this.frames)
    this.requests = new Requests(guest, { id: this.frames.mainId, mayGo: (...args) => this.loading.mayGo(...args) })
    this.stopHeartbeat = watchHeartbeat({
      probe: () => session.evaluate('0'),
      isExcused: () => this.loading.isNavigating || this.loading.hasCrashed || guest.host.hasOpenDialog,
      unresponsive: () => guest.tell('unresponsive'),
      responsive: () => guest.tell('responsive'),
    })
    this.frames.events.on('report', (...told) => this.isStarted && this.hear(...told))
    this.frames.events.on('target', target => {
      this.requests.watch(target)
      target.events.on('Page.navigatedWithinDocument', move => this.isStarted && this.loading.moveInPage(move))
    })
  }

  /** A pop-up is on its way already. A blank guest first sheds the address by which it was recognised. */
  async start(kind: ArrivalKind): Promise<void> {
    const { session } = this
    session.post('Inspector.enable')
    if (kind === 'blank') await session.send('Page.navigate', { url: blank })
    // Only for the reasons of failures, so no bodies are kept.
    session.post('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 })
    if (!this.guest.home.options.lasting) session.post('Network.setCacheDisabled', { cacheDisabled: true })
    const scriptsHaveRun = this.frames.start()
    // A pop-up answers only once it has a document, and its commands mustn't wait for a slow server.
    if (kind === 'popup') scriptsHaveRun.catch(() => {})
    else await scriptsHaveRun

    this.isStarted = true
    this.loading.start({ hasBlankEntry: kind === 'blank' })
    for (const paused of this.arrival.heldRequests) void this.requests.decide(session, paused)
  }

  async evaluate(expression: string): Promise<unknown> {
    // A document has one world of each name, so this makes it only the first time.
    const world = { frameId: this.frames.mainId, worldName: applicationWorld }
    const { executionContextId: contextId } = await this.session.send('Page.createIsolatedWorld', world)
    return (await this.session.evaluate(expression, { contextId })).value
  }

  async capture(): Promise<Uint8Array> {
    this.guest.host.checkIsDrawn()
    const picture = this.session.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from((await unlessAborted(picture, AbortSignal.timeout(captureLimitMs))).data, 'base64')
  }

  async fetch(url: string, limitBytes: number): Promise<FetchedResource> {
    const { guest } = this
    const request = { url, method: 'GET', resourceType: 'other' } as const
    if (!/^https?:/i.test(url) || !guest.home.rules.allowRequest(request, guest)) {
      throw new Error("The guest's rules refuse this request")
    }
    return fetchResource(this.session, url, limitBytes)
  }

  /** By way of a key, since no script may paste. */
  edit(command: EditCommand): Promise<void> {
    return this.guest.host.focus.lend(this.guest.id, async hasFocus => {
      if (hasFocus) await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
    })
  }

  async hasUnsavedWork(): Promise<boolean> {
    // It has just said so, and hears nothing until that is decided.
    if (this.loading.wantsToStay) return true
    const limit = AbortSignal.timeout(unloadLimitMs)
    const answers = this.frames.helpers().map(helper => unlessAborted(helper.call('hasUnsavedWork'), limit))
    return (await Promise.allSettled(answers)).some(answer => answer.status === 'fulfilled' && answer.value)
  }

  close(): void {
    this.stopHeartbeat()
    this.dialogs.dismiss()
  }

  private hear(report: GuestReport, isMainFrame: boolean): void {
    const { guest } = this
    if (report.kind === 'input') this.tellOfInput(report.input)
    else if (report.kind === 'shortcut') guest.tell('shortcut', { key: report.key, shift: report.shift })
    else if (report.kind === 'focus') this.tellOfFocus(report.hasFocus)
    else if (report.kind === 'context-menu') this.tellOfMenu(report)
    else if (report.kind === 'printing') this.dialogs.isPrinting = report.isPrinting
    else if (report.kind === 'quit-key') this.quit()
    // A fenced frame believes that it is the top one, too.
    else if (isMainFrame) this.loading.hear(report)
  }

  private quit(): void {
    // A program that drives a hidden guest mustn't end the application.
    if (this.guest.takesUserInput) this.guest.host.dependencies.quit()
  }

  private tellOfFocus(hasFocus: boolean): void {
    // The window's own page hears nothing when the user turns from a guest to another program, or back.
    this.guest.host.window.look()
    if (!hasFocus) this.guest.tell('blur')
  }

  private tellOfInput(input: GuestInput): void {
    const { guest } = this
    if (input.type === 'keyDown') guest.host.focus.guestHeard(input, guest)
    guest.tell('input', input)
  }

  private tellOfMenu(report: Extract<GuestReport, { kind: 'context-menu' }>): void {
    const { guest } = this
    const { screenX, screenY, selectedText, isEditable } = report
    const linkUrl = guest.home.site?.fromChromium(report.linkUrl) ?? report.linkUrl
    if (!guest.takesUserInput) return
    guest.host.stage.call('pagePoint', screenX, screenY).then(
      point => guest.tell('context-menu', { ...point, linkUrl, selectedText, isEditable }),
      // The window's page has gone, and the guest with it.
      () => {},
    )
  }
}
