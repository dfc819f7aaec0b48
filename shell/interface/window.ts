import type { EventSource } from '../../lib/pure/emitter.ts'
import type { Preventable } from './application.ts'
import type { Bounds, Point, Size } from './geometry.ts'
import type { Bitmap } from './images.ts'

export interface WindowOptions extends Size {
  minWidth: number
  minHeight: number
  /** Runs in the main frame before each document's own scripts, with the variable `pageLink` in its closure. */
  preload: string
}

export interface WindowEvents {
  /** The user, `close` or a quit wants the window closed. */
  close: [event: Preventable]
  closed: []
  show: []
  hide: []
  minimize: []
  restore: []
  focus: []
  blur: []
  resize: []
  'enter-full-screen': []
  'leave-full-screen': []
  /** The first document of new contents is there: after `load`, and after each recovery. */
  ready: [pageId: number]
  /** Every document, also after a reload. What is pushed from now on reaches it. */
  'dom-ready': []
  /** The document is being replaced, as by a reload. */
  navigation: []
  /** The page or Chromium died, and `ready` will follow with a new id; or the window is closing. */
  'page-destroyed': [pageId: number]
  unresponsive: []
  /** A right click on a link that the page left unhandled. */
  'link-context-menu': [link: { url: string } & Point]
  /** The user's session may be about to end. */
  'query-session-end': []
  /** The screen has gone and the window can't be brought back. */
  'session-end': []
}

/**
 * The one window. It can't navigate away, open others or reach the network, and it outlives its page and Chromium.
 * The readers answer at once. Showing, hiding, minimising and restoring count as soon as they are asked for; focus and
 * full screen only when the system has granted them.
 */
export interface MainWindow {
  readonly events: EventSource<WindowEvents>
  /** Names the page as a sender. It stays through reloads and changes with each recovery. */
  readonly pageId: number
  /** The main frame's address, in the application's own scheme. */
  readonly url: string
  /** What the system's window buttons cover of the page's top corners, in CSS pixels. */
  readonly titleBarSpace: { left: number; right: number; height: number }

  /** Puts the window on the screen with this page of the application, and resolves at its `dom-ready`. */
  load(url: string): Promise<void>
  reload(): void
  /** Runs an expression among the page's scripts, awaits it and returns its JSON value. */
  evaluate(expression: string): Promise<unknown>

  show(): void
  /** Minimises where the system lets nobody hide the window. */
  hide(): void
  minimize(): void
  restore(): void
  focus(): void
  setFullScreen(fullScreen: boolean): void
  /** Asks as the close button does. */
  close(): void

  isVisible(): boolean
  isMinimized(): boolean
  isFocused(): boolean
  isFullScreen(): boolean
  isDestroyed(): boolean

  bounds(): Bounds
  setBounds(bounds: Partial<Bounds>): void
  /** The page's size in CSS pixels. The page is never zoomed. */
  contentSize(): Size

  /** Hangs a file on the held mouse button. Resolves true once the user drags it, false when the button is let go. */
  startFileDrag(path: string, icon: Bitmap): Promise<boolean>
}
