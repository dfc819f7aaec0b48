import type { EventSource } from '../../lib/pure/emitter.ts'
import type { Bounds, Point } from './geometry.ts'

export interface GuestState {
  /** After a failed load, the address that failed. */
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  zoom: number
}

/** A key with Control, or with Command on macOS, and without Alt. */
export interface Shortcut {
  /** In lower case. */
  key: string
  /** Either way, unless given. */
  shift?: boolean
}

export interface GuestContextMenu extends Point {
  /** Empty outside a link. */
  linkUrl: string
  selectedText: string
  isEditable: boolean
}

/** Points are in CSS pixels of the frame that got the event. */
export type GuestInput =
  | { type: 'keyDown' | 'keyUp'; key: string; isComposing: boolean }
  | ({ type: 'mouseDown' | 'mouseUp' | 'mouseWheel'; button: number } & Point)

export interface PopupRequest {
  url: string
  /** The user asked for it to stay behind, as by a middle click. */
  background: boolean
}

/** `lost`: the window's page was reloaded or has died, or Chromium has. Nobody meant to close the guest. */
export type GuestEnding = 'closed' | 'closed-itself' | 'lost'

/** Events are about the main frame unless they say otherwise. `state` is up to date when they come. */
export interface GuestEvents {
  /** Something in `state` has changed. */
  changed: []
  /** Another document is on its way. One that the rules refuse never starts. */
  'navigation-started': [url: string]
  /** `status` is 0 where no server answered, as for `about:blank`. */
  navigated: [document: { url: string; status: number }]
  'navigated-in-page': [place: { url: string; isMainFrame: boolean }]
  'dom-ready': []
  loaded: []
  /** `code` is Chromium's negative number for the network error. A load that was called off isn't a failure. */
  'load-failed': [failure: { url: string; code: number; name: string }]
  title: [title: string]
  favicons: [urls: string[]]
  /** A pop-up that the rules allowed: a hidden guest of the same partition, which has told no event yet. */
  popup: [guest: Guest, request: PopupRequest]
  /** One of the partition's `shortcuts` was pressed in any frame, and kept from the page. */
  shortcut: [pressed: Required<Shortcut>]
  /** A right click that the page left unhandled, at a point of the window's page. */
  'context-menu': [menu: GuestContextMenu]
  /** The user's or a debugger's, in any frame. */
  input: [input: GuestInput]
  blur: []
  unresponsive: []
  /** One that was `unresponsive` answers again. */
  responsive: []
  /** The page's process has ended. `reload` and `load` revive the guest. */
  crashed: []
  /** The last event, exactly once. */
  destroyed: [ending: GuestEnding]
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

export interface FindResult {
  matches: number
  /** Counted from 1; 0 without a match. */
  activeMatchOrdinal: number
}

export interface FetchedResource {
  status: number
  /** The content type, or empty. */
  type: string
  body: Uint8Array
}

/**
 * A web page inside the main window. It runs and draws also while it is hidden. Commands without an answer keep their
 * order and do nothing once the guest is destroyed; those with an answer reject when it crashes or is destroyed.
 */
export interface Guest {
  readonly id: number
  readonly events: EventSource<GuestEvents>
  readonly state: Readonly<GuestState>
  isDestroyed(): boolean

  /** In CSS pixels of the window's page. A new guest lies hidden at 0, 0 and is 1000 by 700. */
  setBounds(bounds: Bounds): void
  /** A shown guest covers the window's page, except for its modal dialogs and popovers. */
  setVisible(visible: boolean): void
  /** Keeps the user's mouse and keyboard from a shown guest. A debugger's input still arrives. */
  setLocked(locked: boolean): void
  /** Only this guest's, and for all its later documents. */
  setZoom(factor: number): void
  /** Gives the keyboard back to the window's page. */
  blur(): void

  /** Takes `http:`, `https:`, `about:blank` and the partition's own scheme, and throws for the rest. */
  load(url: string): void
  reload(): void
  stop(): void
  goBack(): void
  goForward(): void
  /** Acts on the selection or the field that has the focus. */
  edit(command: EditCommand): void
  /** Opens Chromium's print dialog, which doesn't tell how it ended. */
  print(): void

  /** Awaits an expression in a world that shares only the DOM with the page's scripts, and returns its JSON value. */
  evaluate(expression: string): Promise<unknown>
  /** Marks the text in all frames, whatever its case. `next` steps on from the last match. An empty text ends it. */
  find(text: string, options?: { next?: boolean; backwards?: boolean }): Promise<FindResult>
  /** A PNG of what the guest shows or would show. Rejects while the window is minimised. */
  capture(): Promise<Uint8Array>
  /** The document as it stands, with backgrounds, which takes a few seconds. One that is a PDF comes as its file. */
  printToPdf(): Promise<Uint8Array>
  /** Asks as the page would, with its cookies. Rejects when the rules refuse it or the body exceeds the limit. */
  fetch(url: string, limitBytes: number): Promise<FetchedResource>
  /** One at a time. */
  attachDebugger(): Promise<GuestDebugger>

  /** Closes unless the page has unsaved work and the rules let it stay. Returns whether the guest has gone. */
  requestClose(): Promise<boolean>
  /** Asks nobody and waits for nothing, so it also ends a page that hangs. */
  close(): void
}

export interface GuestDebuggerEvents {
  /** `sessionId` names a frame or worker that was attached below the page. */
  message: [method: string, params: unknown, sessionId: string | undefined]
  detached: []
}

/**
 * A conversation with one guest in the DevTools protocol, for a program that speaks it. Answers and events keep their
 * order. Input waits while the user types elsewhere, and leaves the user's focus where it was.
 */
export interface GuestDebugger {
  readonly events: EventSource<GuestDebuggerEvents>
  send(method: string, params?: Record<string, unknown>, sessionId?: string): Promise<unknown>
  /** Undoes all that was set through it. The next one may attach at once. */
  detach(): void
}
