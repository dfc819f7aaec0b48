import type { EventSource } from '../../lib/pure/emitter.ts'
import type { Point } from './geometry.ts'
import type { Bitmap } from './images.ts'
import type { MenuItem } from './menus.ts'

export interface TrayEvents {
  /** Also each click of a double click. */
  click: []
}

export interface Tray {
  readonly events: EventSource<TrayEvents>
  setImage(icon: Bitmap): void
  setToolTip(text: string): void
  /** A short text beside the icon, where the desktop shows one. */
  setTitle(text: string): void
  setMenu(items: readonly MenuItem[]): void
  destroy(): void
  /** Also while the desktop's tray is gone. */
  isDestroyed(): boolean
}

/** The application's icon in the dock or task bar. Each call returns whether this system has such a thing. */
export interface Dock {
  /** An empty text clears it. */
  setBadge(text: string): boolean
  setOverlay(icon: Bitmap | undefined, description: string): boolean
  setMenu(items: readonly MenuItem[]): boolean
}

export interface NotificationOptions {
  title: string
  body: string
  silent?: boolean
}

export interface NotificationEvents {
  /** At most once. It doesn't raise the window. */
  click: []
  close: []
  failed: []
}

export interface ShownNotification {
  readonly events: EventSource<NotificationEvents>
  close(): void
}

export interface Notifications {
  isSupported(): boolean
  show(options: NotificationOptions): ShownNotification
}

export interface Clipboard {
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  /** Copies the picture at a point of the main window's page, at its natural size. False when there is none. */
  copyImageAt(point: Point): Promise<boolean>
}

/** Hands things to the user's other programs. Each call rejects when the system refuses. */
export interface System {
  /** Only `http:` and `https:` addresses. */
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  showInFolder(path: string): Promise<void>
  moveToTrash(path: string): Promise<void>
}

/** The system's secret store, which earlier versions sealed their data with. */
export interface LegacySecrets {
  decrypt(sealed: Uint8Array): Promise<{ text: string } | { failure: 'unavailable' | 'decrypt-failed' }>
}
