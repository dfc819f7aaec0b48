import type { Server } from 'node:net'
import type { NotificationOptions, Tray } from '../interface/desktop.ts'
import type { OpenDialogOptions, SaveDialogOptions } from '../interface/dialogs.ts'
import type { Size } from '../interface/geometry.ts'
import type { Bitmap } from '../interface/images.ts'
import type { MainWindow } from '../interface/window.ts'

export type FileDialogRequest = OpenDialogOptions | (SaveDialogOptions & { kind: 'save' })

export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'shutdown'

export interface NotificationRequest extends NotificationOptions {
  appName: string
  /** An image file's path. */
  icon: string
  clicked(): void
  closed(): void
}

/** What the system lets us do with a window of Chromium's, beyond the debugging protocol. */
export interface NativeWindow {
  readonly id: number
  /** Brings it back as it was, also when it was maximised. */
  show(): Promise<void>
  hide(): Promise<void>
  setMinimumSize(size: Size): Promise<void>
  /** Above the parent, with its focus and without an entry in the task bar. Without a parent, a window of its own. */
  setModalFor(parent: NativeWindow | undefined): Promise<void>
}

/** All that differs between systems. What one of them lacks, it leaves out. */
export interface OperatingSystem {
  readonly appDataFolder: string
  /** Paths, and names to look for in `PATH`. */
  readonly chromiumPlaces: readonly string[]
  readonly titleBarSpace: MainWindow['titleBarSpace']
  readonly hasBadge: boolean
  /** Listens on a local socket that only one process can hold for this folder. Else it connects to the holder. */
  takeLock(folder: string): Promise<Server | undefined>
  /** Opens an address or an absolute path with the user's program for it. */
  open(target: string): Promise<void>
  showInFolder(path: string): Promise<void>

  prepareChromium?(profileFolder: string): Promise<{ flags: string[]; env: NodeJS.ProcessEnv }>
  /** The application window that this Chromium has opened since the last call. */
  claimNewWindow?(chromiumPid: number): Promise<NativeWindow | undefined>
  /** Returns nothing where the desktop has no file dialog to lend. */
  showFileDialog?(request: FileDialogRequest, parent: NativeWindow | undefined): Promise<string[] | undefined>
  createTray?(name: string, icon: Bitmap): Promise<Tray | undefined>
  /** Returns the function that withdraws it, or nothing where the desktop has no service for notifications. */
  showNotification?(request: NotificationRequest): Promise<(() => void) | undefined>
  watchPower?(tell: (event: PowerEvent) => void): Promise<void>
  close?(): void
}
