/*
 * Runs the guests belonging to one document of the window, joining what the stage in that document
 * reports with what the browser reports about targets and downloads. A guest is made in two
 * halves, an element on the stage and a target in the browser, and `Arrivals` pairs them by
 * address or opener. Questions from guests go to the rules of their home and are answered by
 * `questionId`. When the stage ends, the subscription to downloads is dropped and the remaining
 * guests are destroyed as lost.
 */
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { Browser } from '../chromium/chromium.ts'
import type { WindowPage } from '../window/window-page.ts'
import type { FrameReport } from '../wire/guest-stage.ts'
import { type Arrival, Arrivals } from './arrivals.ts'
import { ChromiumGuest } from './chromium-guest.ts'
import { Download } from './download.ts'
import { FocusLoans } from './focus-loans.ts'
import type { GuestDependencies, Home, Host } from './scopes.ts'
import { Stage } from './stage.ts'

/** A guest can ask only for what the window has itself. */
const handedOnPermissions = ['geolocation', 'camera', 'microphone']

/**
 * Translates the names that differ from those the rules use; others pass unchanged.
 */
const permissionNames: Record<string, string> = {
  clipboardReadWrite: 'clipboard-read',
  clipboardSanitizedWrite: 'clipboard-sanitized-write',
}

type Report<Kind> = Extract<FrameReport, { kind: Kind }>

/** The guests of one document of the window. They all end with it. */
export class GuestHost implements Host {
  readonly browser: Browser
  readonly stage: Stage
  readonly focus: FocusLoans
  private readonly arrivals: Arrivals
  private readonly guests = new Map<number, ChromiumGuest>()

  constructor(
    readonly window: WindowPage,
    readonly dependencies: GuestDependencies,
    private readonly newId: () => number,
  ) {
    const { browser, session } = window
    this.browser = browser
    this.stage = new Stage(session)
    this.focus = new FocusLoans(this.stage)
    this.arrivals = new Arrivals(browser.targets)

    const origin = dependencies.windowOrigin
    for (const name of handedOnPermissions) {
      browser.session.post('Browser.setPermission', { permission: { name }, setting: 'granted', origin })
    }

    // A key typed in the window's page carries no guest, so it holds up focus loans to every
    // guest.
    this.stage.events.on('report', report =>
      report.kind === 'typed' ? this.focus.userTyped(report) : this.hear(report),
    )
    // Waiting for a debugger, `window.open` holds the opener and not the pop-up.
    this.arrivals.events.on('opened', openerId => this.guestWithFrame(openerId)?.page?.frames.resume())
    const stopHearing = browser.session.events.on('Browser.downloadWillBegin', begun => this.takeDownload(begun))
    this.stage.ended.addEventListener('abort', () => {
      stopHearing()
      this.arrivals.close()
      // Each guest deletes itself from the map as it is destroyed, which a `Map` allows during
      // iteration.
      for (const guest of this.guests.values()) guest.destroy('lost')
    })
  }

  /** Guests of one site share a process, so one's dialog may freeze another. */
  get hasOpenDialog(): boolean {
    return [...this.guests.values()].some(guest => guest.page?.dialogs.isOpen)
  }

  createGuest(home: Home): ChromiumGuest {
    const guest = this.add(home)
    // The id makes the address unique, so guest 7 is recognised by `about:blank#7` among guests
    // created at the same time.
    const url = `about:blank#${guest.id}`
    const created = this.stage.call('create', guest.id, guest.frameSettings, url)
    // What `expect` returns runs on `destroyed`, so that a guest given up early stops waiting for
    // its target.
    const arrived = new Promise<Arrival>(take => guest.events.on('destroyed', this.arrivals.expect('blank', url, take)))
    // The target may turn up before the stage has answered, so the guest gets its page only when
    // both are there.
    Promise.all([arrived, created]).then(
      ([arrival]) => guest.arrive(arrival, 'blank'),
      () => guest.destroy('lost'),
    )
    return guest
  }

  /** A picture would be waited for until the user brings the window back. */
  checkIsDrawn(): void {
    if (this.dependencies.holder.window?.isMinimized()) throw new Error('A minimised window draws no guests')
  }

  placeAll(): void {
    for (const guest of this.guests.values()) guest.place({})
  }

  end(): void {
    this.stage.end()
  }

  private add(home: Home): ChromiumGuest {
    const guest = new ChromiumGuest(this.newId(), home, this)
    this.guests.set(guest.id, guest)
    guest.events.on('destroyed', () => this.guests.delete(guest.id))
    return guest
  }

  private guestWithFrame(frameId: string): ChromiumGuest | undefined {
    return [...this.guests.values()].find(guest => guest.page?.frames.has(frameId))
  }

  private hear(report: FrameReport): void {
    // The guest may have gone while its report was under way. A question is then answered with no,
    // since the asker still waits; a report of closing needs nothing.
    const guest = this.guests.get(report.id)
    if (report.kind === 'closed-itself') guest?.destroy('closed-itself')
    else if (!guest) this.stage.post('answer', report.questionId, false)
    else if (report.kind === 'popup') this.openPopup(guest, report)
    else void this.answerPermission(guest, report)
  }

  private openPopup(opener: ChromiumGuest, { questionId, url, background }: Report<'popup'>): void {
    const { home } = opener
    // Claimed before the rules decide, and `undefined` if the target hasn't turned up yet. In that
    // case it is expected by its address further down.
    const arrival = this.arrivals.takeOpenedBy(targetId => opener.page?.frames.has(targetId) ?? false)
    const request = { url: home.site?.fromChromium(url) ?? url, background }
    // The opener is checked after the rules, because their answer may have destroyed it.
    if (!home.rules.allowPopup(request, opener) || opener.isDestroyed()) {
      this.stage.post('answer', questionId, false)
      return
    }

    const guest = this.add(home)
    this.stage.call('adoptPopup', guest.id, guest.frameSettings, questionId).catch(() => guest.destroy('lost'))
    // The application hears of the pop-up before its page is handed over, and so can subscribe
    // before the page starts.
    opener.events.emit('popup', guest, request)
    const take = (arrival: Arrival) => guest.arrive(arrival, 'popup')
    if (arrival) take(arrival)
    else guest.events.on('destroyed', this.arrivals.expect('popup', url, take))
  }

  private async answerPermission(guest: ChromiumGuest, report: Report<'permission'>): Promise<void> {
    const { rules, site } = guest.home
    // Answered without asking about the single file; where that goes is settled later by
    // `placeDownload`.
    if (report.permission === 'download') return this.stage.post('answer', report.questionId, rules.takesDownloads)

    const permission = permissionNames[report.permission] ?? report.permission
    const url = URL.canParse(report.url) ? (site?.fromChromium(report.url) ?? report.url) : guest.state.url
    const { protocol, host } = new URL(url)
    const signal = guest.documentGone
    const allowed = await rules.allowPermission({ permission, origin: `${protocol}//${host}` }, guest, signal)
    // A yes that comes after the document has gone would benefit the next one, so it becomes a no.
    this.stage.post('answer', report.questionId, allowed && !signal.aborted)
  }

  private takeDownload(begun: Protocol.Browser.DownloadWillBeginEvent): void {
    const { session } = this.browser
    const guest = this.guestWithFrame(begun.frameId)
    guest?.page?.loading.becomeDownload()
    // The window's own downloads are saved elsewhere.
    if (begun.frameId === this.window.session.target?.targetId) return
    // The file is named by its `guid`, so two downloads of the same name don't collide.
    const download = new Download(session, begun, join(this.dependencies.passingFolder, begun.guid))
    // Without a guest there are no rules to ask, and an `undefined` path makes the download cancel
    // itself and remove its file.
    if (guest) void download.saveAs(guest.home.rules.placeDownload(download, guest), guest.home.closed)
    else void download.saveAs(Promise.resolve(undefined), this.stage.ended)
  }
}
