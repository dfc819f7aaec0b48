/*
 * Plays partitions and their guests without a browser, while the real `Rules` decide what a guest
 * may do. A navigation passes the rules, becomes the load under way, and enters the history when
 * the test finishes or fails it. Partitions share one list of guests, which supplies the ids and
 * lets all guests be lost together. State changes go through one method that emits `changed` and
 * falls silent once the guest has ended.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import { blankState, checkLoadable, firstPlacement } from '../guests/new-guest.ts'
import { netError } from '../guests/page/net-errors.ts'
import { Rules } from '../guests/rules.ts'
import type * as shell from '../index.ts'

export class FakeGuests implements shell.Guests {
  readonly partitions: FakePartition[] = []
  /** Of all partitions, oldest first, the destroyed ones too. */
  readonly all: FakeGuest[] = []

  async openPartition(options: shell.PartitionOptions): Promise<FakePartition> {
    const partition = new FakePartition(options, this.all)
    this.partitions.push(partition)
    return partition
  }

  engine = async () => ({ version: '150.0.0.0', userAgent: 'Mozilla/5.0 Chrome/150.0.0.0' })

  /** The window's document has gone. */
  loseAll(): void {
    for (const guest of this.all) guest.destroy('lost')
  }
}

export class FakePartition implements shell.Partition {
  /** The test asks these as a page would: `partition.rules.allowPermission(question, guest, signal)`. */
  readonly rules: Rules
  /** The origin of each clearing, `undefined` for all. */
  readonly cleared: (string | undefined)[] = []
  isClosed = false

  constructor(
    readonly options: shell.PartitionOptions,
    private readonly allGuests: FakeGuest[],
  ) {
    this.rules = new Rules(options)
  }

  createGuest(): FakeGuest {
    if (this.isClosed) throw new Error('The partition is closed')
    // The list never shrinks, so ids run on across partitions and aren't used twice: after two
    // guests elsewhere, the first one here gets 3.
    const guest = new FakeGuest(this.allGuests.length + 1, this)
    this.allGuests.push(guest)
    return guest
  }

  async clear(origin?: string): Promise<void> {
    this.cleared.push(origin)
  }

  async close(): Promise<void> {
    // Set before the guests close, so that a listener to their end can't create another guest
    // here.
    this.isClosed = true
    for (const guest of this.allGuests) {
      // The list also holds the guests of other partitions, which must stay alive.
      if (guest.partition === this) guest.close()
    }
  }
}

/** A load starts at once and stays under way until the test calls `finishLoad` or `failLoad`. */
export class FakeGuest implements shell.Guest {
  readonly events = new Emitter<shell.GuestEvents>()
  /** Commands that leave no other trace, as `['edit', 'paste']`. */
  readonly calls: [name: string, ...args: unknown[]][] = []
  state = blankState()
  placement = firstPlacement
  hasUnsavedWork = false
  debugger: FakeDebugger | undefined
  /** What the page answers to `evaluate`. */
  onEvaluate: (expression: string) => unknown = () => undefined
  private ending: shell.GuestEnding | undefined
  /**
   * Aborted when the guest ends, which tells a question about leaving that is still open.
   */
  private readonly gone = new AbortController()
  private history: string[] = []
  /**
   * -1 until the first load is committed.
   */
  private at = -1
  /**
   * The load under way. `at` is set for a move within the history and missing for a new entry.
   */
  private next: { url: string; at?: number } | undefined

  constructor(
    readonly id: number,
    readonly partition: FakePartition,
  ) {}

  isDestroyed = () => this.ending !== undefined
  setBounds = (bounds: shell.Bounds) => this.place(bounds)
  setVisible = (visible: boolean) => this.place({ visible })
  setLocked = (locked: boolean) => this.place({ locked })
  setZoom = (zoom: number) => this.change({ zoom })
  blur = () => void this.calls.push(['blur'])
  edit = (command: shell.EditCommand) => void this.calls.push(['edit', command])
  print = () => void this.calls.push(['print'])
  /**
   * Navigates to the current entry again, through the same rules as any navigation. Before the
   * first commit there is no entry, and nothing happens.
   */
  reload = () => this.step(0)
  goBack = () => this.step(-1)
  goForward = () => this.step(1)
  close = () => this.destroy('closed')

  load(url: string): void {
    // Only this way in checks the address against the partition's options. Links, pop-ups and
    // history moves go straight to `navigate`.
    checkLoadable(url, this.partition.options)
    this.navigate(url)
  }

  stop(): void {
    // With no load under way, a later `finishLoad` or `failLoad` throws.
    this.next = undefined
    this.change({ loading: false })
  }

  evaluate = (expression: string) => this.answer(() => this.onEvaluate(expression), 'evaluate', expression)
  capture = () => this.answer(() => new TextEncoder().encode('\x89PNG'), 'capture')
  printToPdf = () => this.answer(() => new TextEncoder().encode('%PDF-'), 'printToPdf')
  find: shell.Guest['find'] = (...args) => this.answer(() => ({ matches: 0, activeMatchOrdinal: 0 }), 'find', ...args)
  fetch: shell.Guest['fetch'] = (...args) =>
    this.answer(() => ({ status: 404, type: '', body: new Uint8Array() }), 'fetch', ...args)

  attachDebugger(): Promise<FakeDebugger> {
    return this.answer(() => {
      // Checked inside `answer`, so a refusal comes as a rejection and the call is still recorded.
      // A detached debugger gives way to a new one.
      if (this.debugger?.isAttached) throw new Error('Page debugger already attached')
      this.debugger = new FakeDebugger()
      return this.debugger
    }, 'attachDebugger')
  }

  async requestClose(): Promise<boolean> {
    const { rules } = this.partition
    // The rules are asked only when there is unsaved work. The result is read from the guest
    // itself, so it's also true if something else destroyed the guest during the wait.
    if (!this.hasUnsavedWork || (await rules.allowLeaving({ closing: true }, this, this.gone.signal))) this.close()
    return this.isDestroyed()
  }

  /** As when the user follows a link. */
  navigate(url: string, at?: number): void {
    const { rules } = this.partition
    // A refusal by either rule ends the navigation without an event or a change of state.
    if (this.isDestroyed() || !rules.allowNavigation({ url, isMainFrame: true, isRedirect: false }, this)) return
    if (!rules.allowRequest({ url, method: 'GET', resourceType: 'mainFrame' }, this)) return
    const start = () => {
      // Set before the events, so a listener to `navigation-started` can already finish the load.
      this.next = { url, at }
      this.change({ loading: true })
      this.events.emit('navigation-started', url)
    }
    if (!this.hasUnsavedWork) {
      start()
      return
    }
    // The guest shows as loading while the question is open, but `next` stays as it was until
    // leaving is allowed.
    this.change({ loading: true })
    void rules
      .allowLeaving({ closing: false }, this, this.gone.signal)
      .then(allowed => (allowed ? start() : this.change({ loading: false })))
  }

  finishLoad({ status = 200, title = '' } = {}): void {
    // `commit` runs before the event goes out, so listeners to `navigated` find the new address
    // and history in the state. `stop` comes last, so `loading` is still true during `loaded`.
    this.events.emit('navigated', { url: this.commit(), status })
    this.change({ title })
    if (title) this.events.emit('title', title)
    this.events.emit('dom-ready')
    this.events.emit('loaded')
    this.stop()
  }

  failLoad(name = 'ERR_CONNECTION_REFUSED'): void {
    // A failed load is committed too: its address enters the history, and `goBack` starts from
    // there.
    this.events.emit('load-failed', { url: this.commit(), ...netError(name) })
    this.stop()
  }

  /** Returns the new guest, or nothing when the rules refuse it. */
  openPopup(url: string, background = false): FakeGuest | undefined {
    if (!this.partition.rules.allowPopup({ url, background }, this)) return undefined
    const popup = this.partition.createGuest()
    // Emitted before the pop-up navigates, so that a listener can subscribe in time for
    // `navigation-started`. The pop-up's own navigation is then put to the rules as well; if they
    // refuse it, the pop-up stays blank but is still returned.
    this.events.emit('popup', popup, { url, background })
    popup.navigate(url)
    return popup
  }

  /** Resolves once the application has said where the file goes; the test ends it with `end`. */
  async startDownload(url: string, suggestedName: string): Promise<FakeDownload> {
    const download = new FakeDownload(url, suggestedName)
    download.path = await this.partition.rules.placeDownload(download, this)
    // Without a path the download is returned already ended. Only a listener added while the rules
    // were placing it hears that `ended`.
    if (!download.path) download.cancel()
    return download
  }

  crash(): void {
    // A crash ends the load but not the guest, which keeps its history and can be reloaded.
    this.stop()
    this.events.emit('crashed')
  }

  destroy(ending: shell.GuestEnding): void {
    // The first ending stands. It is stored before anything is told, so a listener that calls
    // `close` again changes nothing.
    if (this.ending) return
    this.ending = ending
    this.gone.abort()
    this.debugger?.detach()
    this.events.emit('destroyed', ending)
  }

  private step(by: number): void {
    // Past either end of the history this is `undefined`, and the step does nothing.
    const url = this.history[this.at + by]
    if (url) this.navigate(url, this.at + by)
  }

  private commit(): string {
    if (!this.next) throw new Error('No load is under way')
    const { url, at } = this.next
    // A new address cuts off what lay ahead: with a, b, c and `at` 0, loading d leaves a, d and
    // `at` 1. A move keeps the list: going back from c sets `at` to 1, and both directions are
    // open.
    if (at === undefined) this.history = [...this.history.slice(0, this.at + 1), url]
    this.at = at ?? this.history.length - 1
    this.hasUnsavedWork = false
    this.change({ url, title: '', canGoBack: this.at > 0, canGoForward: this.at < this.history.length - 1 })
    return url
  }

  private place(changes: Partial<FakeGuest['placement']>): void {
    this.placement = { ...this.placement, ...changes }
  }

  private change(changes: Partial<shell.GuestState>): void {
    // The state stays as it was when the guest ended.
    if (this.isDestroyed()) return
    this.state = { ...this.state, ...changes }
    this.events.emit('changed')
  }

  private async answer<T>(make: () => T, name: string, ...args: unknown[]): Promise<T> {
    // Being async, this rejects instead of throwing. A call on an ended guest isn't recorded; any
    // other is recorded before `make` runs, so a handler that throws still leaves its trace.
    if (this.isDestroyed()) throw new Error('The guest has gone')
    this.calls.push([name, ...args])
    return make()
  }
}

class FakeDownload implements shell.GuestDownload {
  readonly events = new Emitter<{ progress: []; ended: [ending: shell.DownloadEnding] }>()
  receivedBytes = 0
  totalBytes = 0
  path: string | undefined
  ending: shell.DownloadEnding | undefined

  constructor(
    readonly url: string,
    readonly suggestedName: string,
  ) {}

  cancel = () => this.end('cancelled')

  progress(receivedBytes: number, totalBytes: number): void {
    this.receivedBytes = receivedBytes
    this.totalBytes = totalBytes
    this.events.emit('progress')
  }

  end(ending: shell.DownloadEnding): void {
    // Whichever ending comes first counts, so cancelling a finished download has no effect.
    if (this.ending) return
    this.ending = ending
    this.events.emit('ended', ending)
  }
}

class FakeDebugger implements shell.GuestDebugger {
  readonly events = new Emitter<shell.GuestDebuggerEvents>()
  readonly sent: { method: string; params: unknown; sessionId: string | undefined }[] = []
  isAttached = true
  /** What the page answers to `send`. */
  onSend: (method: string, params: unknown) => unknown = () => ({})

  async send(method: string, params?: Record<string, unknown>, sessionId?: string): Promise<unknown> {
    if (!this.isAttached) throw new Error(`${method}: the debugger isn't attached there`)
    // Recorded before `onSend` answers, so a command whose handler throws is listed too.
    this.sent.push({ method, params, sessionId })
    return this.onSend(method, params)
  }

  detach(): void {
    if (!this.isAttached) return
    this.isAttached = false
    this.events.emit('detached')
  }
}
