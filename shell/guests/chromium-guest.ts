/*
 * Gives the application a guest to hold before its page exists, and keeps it usable until one
 * `destroyed` event ends it. Commands and questions wait on `ready`, which `arrive` resolves once
 * the page has started; questions report their failures to the caller, commands swallow theirs.
 * Placement, zoom and history steps go to the stage in the window, while work on the content goes
 * to the page and its session. Two abort controllers bound the waiting: `process` ends questions
 * at a crash, `document` ends decisions about a document that has been left. Both are aborted for
 * good in `destroy`.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { unlessAborted } from '../../lib/waiting/unless-aborted.ts'
import type { Bounds } from '../interface/geometry.ts'
import type * as shell from '../interface/guests.ts'
import type { FrameCommand, FrameSettings, Placement } from '../wire/guest-stage.ts'
import type { Arrival, ArrivalKind } from './arrivals.ts'
import { ChromiumDebugger } from './chromium-debugger.ts'
import { captureClip } from './clipped-screenshot.ts'
import { blankState, checkLoadable, firstPlacement } from './new-guest.ts'
import { forgetSharedCookies } from './page/forget-shared-cookies.ts'
import { GuestPage } from './page/guest-page.ts'
import type { PageOwner } from './page/page-owner.ts'
import { printToPdf } from './print-to-pdf.ts'
import type { Home, Host } from './scopes.ts'

/** The guest that the application holds. It is there at once, and its commands wait for the page that arrives later. */
export class ChromiumGuest implements PageOwner {
  readonly events = new Emitter<shell.GuestEvents>()
  state = blankState()
  page: GuestPage | undefined
  /**
   * Never rejected. If the guest ends before its page has started, questions end through the
   * `process` signal, and commands find `destroyed` set or stay pending.
   */
  private readonly ready = deferred<GuestPage>()
  /**
   * Holds what the application asked for. A block on input by the holder is mixed in only on
   * reading, so lifting the block restores the application's own `locked`.
   */
  private wantedPlacement = firstPlacement
  /** Aborted and replaced when the document goes. */
  private document = new AbortController()
  /** Aborted and replaced when the page's process dies. */
  private process = new AbortController()
  private destroyed = false
  private hasDebugger = false

  constructor(
    readonly id: number,
    readonly home: Home,
    readonly host: Host,
  ) {
    home.closed.addEventListener('abort', this.close)
    this.events.on('navigated', () => this.beginDocument())
    this.events.on('load-failed', () => this.beginDocument())
    // Questions pending at the crash reject with the old signal. Later ones get a fresh signal and
    // are refused by `hasCrashed` for as long as the page reports it.
    this.events.on('crashed', () => {
      this.process.abort(new Error('The guest has crashed'))
      this.process = new AbortController()
      this.beginDocument()
    })
  }

  get frameSettings(): FrameSettings {
    const { name, lasting, contentPolicy } = this.home.options
    return { partition: lasting ? `persist:${name}` : `memory:${name}`, contentPolicy, placement: this.placement }
  }

  /**
   * Read this before awaiting anything: after a navigation it returns the next document's signal,
   * which says nothing about the one that asked.
   */
  get documentGone(): AbortSignal {
    return this.document.signal
  }

  get takesUserInput(): boolean {
    return this.placement.visible && !this.placement.locked
  }

  private get placement(): Placement {
    return {
      ...this.wantedPlacement,
      locked: this.wantedPlacement.locked || this.host.dependencies.holder.isInputBlocked,
    }
  }

  /**
   * `page` is set before `start` finishes, so the host can already find the guest by its frames,
   * but commands wait for the start to succeed. An arrival after `destroy` is ignored.
   */
  arrive(arrival: Arrival, kind: ArrivalKind): void {
    if (this.destroyed) return
    const page = new GuestPage(arrival, this)
    this.page = page
    arrival.session.events.on('ended', () => this.destroy('lost'))
    page.start(kind).then(
      () => this.ready.resolve(page),
      () => this.destroy('lost'),
    )
  }

  /**
   * Replaces the state instead of altering it, and compares both as JSON, so a change to equal
   * values emits nothing.
   */
  change(changes: Partial<shell.GuestState>): void {
    const state = { ...this.state, ...changes }
    if (this.destroyed || JSON.stringify(state) === JSON.stringify(this.state)) return
    this.state = state
    this.events.emit('changed')
  }

  /** Keeps `destroyed` the last event. */
  tell<Name extends keyof shell.GuestEvents>(name: Name, ...values: shell.GuestEvents[Name]): void {
    if (!this.destroyed) this.events.emit(name, ...values)
  }

  /**
   * Needs no page, so it works before the arrival. An empty change sends the current placement
   * again, which is how `placeAll` passes on a changed input block.
   */
  place(changes: Partial<Placement>): void {
    this.wantedPlacement = { ...this.wantedPlacement, ...changes }
    this.host.stage.post('place', this.id, this.placement)
  }

  isDestroyed = () => this.destroyed
  setBounds = ({ x, y, width, height }: Bounds) => this.place({ x, y, width, height })
  setVisible = (visible: boolean) => this.place({ visible })
  setLocked = (locked: boolean) => this.place({ locked })
  blur = () => this.host.stage.post('blur', this.id)

  setZoom(zoom: number): void {
    // The state comes first, since `beginDocument` reads it to restore the zoom. At 1.5, a
    // navigation sends 1.5 to the stage again without a second `changed`.
    this.change({ zoom })
    this.command(() => this.host.stage.call('setZoom', this.id, zoom))
  }

  load(url: string): void {
    // Checked outside `command`, so that a forbidden scheme throws to the caller instead of being
    // swallowed.
    const address = this.addressForChromium(url)
    this.command(page => page.session.send('Page.navigate', { url: address }))
  }

  reload = () => this.commandFrame('reload')
  goBack = () => this.commandFrame('back')
  goForward = () => this.commandFrame('forward')
  print = () => this.commandFrame('print')
  stop = () => this.command(page => page.session.send('Page.stopLoading'))
  edit = (command: shell.EditCommand) => this.command(page => page.edit(command))

  /**
   * Has to stay an arrow function: `captureClip` destructures it from the guest, and a method
   * would lose its `this`.
   */
  evaluate = (expression: string) => this.ask(page => page.evaluate(expression))
  find: shell.Guest['find'] = (text, options = {}) => this.ask(page => page.finder.find(text, options))
  capture = () => this.ask(page => page.capture())
  fetch = (url: string, limitBytes: number) => this.ask(page => page.fetch(url, limitBytes))

  async printToPdf(): Promise<Uint8Array> {
    // Its archive would hold only the empty page that Chromium's viewer stands in.
    const file = await this.evaluate(`document.contentType === 'application/pdf' && location.href`)
    // The expression gives `false` for other documents and the address for a PDF, so a string
    // means a PDF.
    if (typeof file === 'string') return this.fetchPdf(file)
    const { data } = await this.ask(page => page.session.send('Page.captureSnapshot', { format: 'mhtml' }))
    const { chromium, passingFolder } = this.host.dependencies
    return printToPdf(data, chromium.command(), passingFolder)
  }

  private async fetchPdf(url: string): Promise<Uint8Array> {
    const { body } = await this.fetch(url, Infinity)
    // A link that works only once answers with something else.
    if (!Buffer.from(body.subarray(0, 1024)).includes('%PDF-')) throw new Error('The PDF could not be fetched again')
    return body
  }

  clearPartition(origin: string | undefined): Promise<void> {
    return this.ask(async ({ session }) => {
      await session.send('Storage.clearDataForOrigin', { origin: origin ?? '*', storageTypes: 'all' })
      if (origin) await forgetSharedCookies(session, origin)
      await this.host.stage.call('clearCache', this.id)
    })
  }

  async attachDebugger(): Promise<shell.GuestDebugger> {
    if (this.hasDebugger) throw new Error('Page debugger already attached')
    // Set before the wait, so a second call during attaching is refused too. A failed attach frees
    // the place again.
    this.hasDebugger = true
    const { browser, focus } = this.host
    const session = await this.ask(page => browser.targets.attach(page.frames.mainId)).catch(error => {
      this.hasDebugger = false
      throw error
    })
    const attached = new ChromiumDebugger(session, {
      reload: this.reload,
      close: this.close,
      addressForChromium: url => this.addressForChromium(url),
      checkIsDrawn: () => this.host.checkIsDrawn(),
      captureClip: (clip, request) => captureClip(this, clip, request),
      lendFocus: (send, pressedKey) => focus.lend(this.id, send, pressedKey),
      inTurn: send => focus.inTurn(send),
      // Mustn't run before the `ChromiumDebugger` constructor has returned, because `stopWatching`
      // is assigned only after it.
      release: () => {
        this.hasDebugger = false
        stopWatching()
        browser.session.post('Target.detachFromTarget', { sessionId: session.id })
      },
    })
    const stopWatching = this.events.on('destroyed', () => attached.detach())
    return attached
  }

  async requestClose(): Promise<boolean> {
    const hasUnsavedWork = await this.page?.hasUnsavedWork()
    if (this.destroyed) return true
    // Taken after the first wait, so the rules are asked about the document that is there now.
    // Without a page there is no unsaved work, and the guest closes unasked.
    const signal = this.documentGone
    if (!hasUnsavedWork || (await this.home.rules.allowLeaving({ closing: true }, this, signal))) this.close()
    return this.destroyed
  }

  close = () => this.destroy('closed')

  destroy(ending: shell.GuestEnding): void {
    if (this.destroyed) return
    // Set first, so that a listener calling `destroy` again does nothing. For the same reason the
    // last event goes straight to `events`, as `tell` would hold it back.
    this.destroyed = true
    this.home.closed.removeEventListener('abort', this.close)
    this.page?.close()
    this.host.stage.post('remove', this.id)
    for (const lifetime of [this.process, this.document]) lifetime.abort(new Error('The guest has gone'))
    this.events.emit('destroyed', ending)
  }

  private addressForChromium(url: string): string {
    checkLoadable(url, this.home.options)
    return this.home.site?.toChromium(url) ?? url
  }

  private beginDocument(): void {
    if (this.destroyed) return
    const gone = this.document
    // Replaced before the old one is aborted, so that whoever reacts to the abort already reads
    // the new document's signal.
    this.document = new AbortController()
    gone.abort(new Error('The document has gone'))
    // Chromium forgets a guest's own zoom with each document.
    if (this.state.zoom !== 1) this.setZoom(this.state.zoom)
  }

  private ask<T>(question: (page: GuestPage) => Promise<T>): Promise<T> {
    // Taken when the question is asked, not when the page is ready, so a crash in between rejects
    // it. `unlessAborted` also frees the caller from a question that a dead page won't answer.
    const { signal } = this.process
    const answer = this.ready.promise.then(page => {
      signal.throwIfAborted()
      if (page.loading.hasCrashed) throw new Error('The guest has crashed')
      return question(page)
    })
    return unlessAborted(answer, signal)
  }

  /** What comes of a command is told by events. */
  private command(act: (page: GuestPage) => Promise<unknown>): void {
    this.ready.promise.then(page => (this.destroyed ? undefined : act(page))).catch(() => {})
  }

  private commandFrame(command: FrameCommand): void {
    this.command(() => this.host.stage.call('run', this.id, command))
  }
}
