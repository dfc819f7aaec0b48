import type { Tray } from '../interface/desktop.ts'
import type { OpenDialogOptions, SaveDialogOptions } from '../interface/dialogs.ts'
import type { Size } from '../interface/geometry.ts'
import type { Bitmap } from '../interface/images.ts'
import type { MainWindow } from '../interface/window.ts'

export type FileDialogRequest = OpenDialogOptions | (SaveDialogOptions & { kind: 'save' })

export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen' | 'shutdown'

/** What the system lets us do with a window of Chromium's, beyond the debugging protocol. */
export interface NativeWindow {
  readonly id: number
  show(): void
  hide(): void
  setMinimumSize(size: Size): Promise<void>
  keepAbove(parent: NativeWindow): void
}

/** All that differs between systems. What one of them lacks, it leaves out. */
export interface OperatingSystem {
  readonly appDataFolder: string
  /** Paths, and names to look for in `PATH`. */
  readonly chromiumPlaces: readonly string[]
  readonly titleBarSpace: MainWindow['titleBarSpace']
  readonly hasBadge: boolean
  /** A local socket's address that only one process can hold. */
  lockAddress(name: string): string
  /** Opens an address or an absolute path with the user's program for it. */
  open(target: string): Promise<void>
  showInFolder(path: string): Promise<void>

  prepareChromium?(profileFolder: string): Promise<{ flags: string[]; env: NodeJS.ProcessEnv }>
  /** The application window that this Chromium has opened since the last call. */
  claimNewWindow?(chromiumPid: number): Promise<NativeWindow | undefined>
  /** Answers nothing where the desktop has no file dialog to lend. */
  showFileDialog?(request: FileDialogRequest, parent: NativeWindow | undefined): Promise<string[] | undefined>
  createTray?(name: string, icon: Bitmap): Promise<Tray | undefined>
  watchPower?(tell: (event: PowerEvent) => void): Promise<void>
  close?(): void
}
