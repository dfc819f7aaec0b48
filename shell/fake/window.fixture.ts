/*
 * Plays the main window as a set of flags, a rectangle and a page id, and passes the commands it
 * gets to a recorder that the test supplies. Most flags change through one private method, which
 * emits the matching event only on a real change. Closing asks the listeners first and then ends
 * the window for good. The test can also play what the user or the system does, such as turning to
 * another program or a page that crashes.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import type { Bitmap, Bounds, MainWindow, Size, WindowEvents, WindowOptions } from '../index.ts'
import { isAllowed } from '../life/preventable.ts'

export type RecordCall = (name: string, ...args: unknown[]) => void

/** Commands take effect and tell their events at once. `close()` also plays the user's close button. */
export class FakeWindow implements MainWindow {
  readonly events = new Emitter<WindowEvents>()
  readonly titleBarSpace = { left: 0, right: 100, height: 28 }
  readonly state = { visible: false, minimized: false, focused: false, fullScreen: false, destroyed: false }
  pageId = 1
  url = ''
  /** What the page answers to `evaluate`. */
  onEvaluate: (expression: string) => unknown = () => true
  /** False plays a system that takes its time: the test ends the change with `finishFullScreen`. */
  changesFullScreenAtOnce = true
  private place: Bounds

  constructor(
    readonly options: WindowOptions,
    private readonly record: RecordCall,
  ) {
    this.place = { x: 0, y: 0, width: options.width, height: options.height }
  }

  async load(url: string): Promise<void> {
    this.record('window.load', url)
    this.url = url
    // Loading also shows the window; `show` is emitted only if it was hidden.
    this.change('visible', true, 'show')
    this.events.emit('ready', this.pageId)
    this.events.emit('dom-ready')
  }

  reload(): void {
    this.record('window.reload')
    this.events.emit('navigation')
    this.events.emit('dom-ready')
  }

  async evaluate(expression: string): Promise<unknown> {
    this.record('window.evaluate', expression)
    return this.onEvaluate(expression)
  }

  show(): void {
    this.record('window.show')
    this.change('visible', true, 'show')
  }

  hide(): void {
    this.record('window.hide')
    this.change('visible', false, 'hide')
    // A hidden window can't keep the focus. `blur` is emitted only if it had it.
    this.blur()
  }

  minimize(): void {
    this.record('window.minimize')
    this.change('minimized', true, 'minimize')
    this.blur()
  }

  restore(): void {
    this.record('window.restore')
    this.change('minimized', false, 'restore')
  }

  focus(): void {
    this.record('window.focus')
    this.change('focused', true, 'focus')
  }

  setFullScreen(fullScreen: boolean): void {
    this.record('window.setFullScreen', fullScreen)
    // With the switch off, the request is recorded but flag and event wait for the test.
    if (this.changesFullScreenAtOnce) this.finishFullScreen(fullScreen)
  }

  close(): void {
    // A destroyed window doesn't ask again. When `isAllowed` says no, nothing changes and the
    // window lives on.
    if (this.state.destroyed || !isAllowed(event => this.events.emit('close', event))) return
    // Set directly and not through `change`, so closing emits neither `hide` nor `blur`. The flags
    // are final before the two events below go out.
    this.state.visible = false
    this.state.minimized = false
    this.state.focused = false
    this.state.destroyed = true
    this.events.emit('page-destroyed', this.pageId)
    this.events.emit('closed')
  }

  isVisible = () => this.state.visible
  isMinimized = () => this.state.minimized
  isFocused = () => this.state.focused
  isFullScreen = () => this.state.fullScreen
  isDestroyed = () => this.state.destroyed
  bounds = (): Bounds => this.place
  contentSize = (): Size => ({ width: this.place.width, height: this.place.height })

  setBounds(bounds: Partial<Bounds>): void {
    this.record('window.setBounds', bounds)
    // Sides that aren't given stay: `{ width: 500 }` on a window of 800 by 600 makes it 500 by
    // 600. A mere move emits `resize` too.
    this.place = { ...this.place, ...bounds }
    this.events.emit('resize')
  }

  async startFileDrag(path: string, icon: Bitmap): Promise<boolean> {
    this.record('window.startFileDrag', path, icon)
    return true
  }

  /** The user turns to another program. */
  blur(): void {
    this.change('focused', false, 'blur')
  }

  finishFullScreen(fullScreen: boolean): void {
    this.change('fullScreen', fullScreen, fullScreen ? 'enter-full-screen' : 'leave-full-screen')
  }

  /** The page dies and the shell brings it back. */
  crashAndRecover(): void {
    this.events.emit('page-destroyed', this.pageId)
    // Raised before it is told: after page 1 is destroyed, `ready` carries 2, so what was kept
    // under the old id no longer matches.
    this.events.emit('ready', ++this.pageId)
    this.events.emit('dom-ready')
  }

  private change(flag: keyof FakeWindow['state'], value: boolean, event: StateEvent): void {
    // Repeating a command emits nothing: a second `show` in a row is recorded, but no event
    // follows. The flag is set before the event, so listeners read the new value.
    if (this.state[flag] === value) return
    this.state[flag] = value
    this.events.emit(event)
  }
}

/**
 * The names of the events that carry no values, since `change` emits nothing but the name. An
 * event with values maps to `never` and drops out of the union, so passing `ready` to `change`
 * fails to compile.
 */
type StateEvent = { [Name in keyof WindowEvents]: WindowEvents[Name] extends [] ? Name : never }[keyof WindowEvents]
