// The shell's script in the main window. It lives in a world of its own, which the page's scripts can't reach.

export type MenuRow = 'separator' | { id: number; label: string; enabled: boolean; submenu: MenuRow[] | undefined }

export interface PageLook {
  focused: boolean
  width: number
  height: number
  /** Since the last key, click or turn of the wheel. */
  untouchedMs: number
}

export interface WindowHelper {
  look(): PageLook
  blockInput(blocked: boolean): void
  /** Resolves to the chosen row's id, or to null. */
  showMenu(rows: MenuRow[], x: number, y: number): Promise<number | null>
  updateMenu(rows: MenuRow[]): void
  closeMenu(): void
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  copyImageAt(x: number, y: number): Promise<boolean>
  /** Resolves to `File` objects. */
  chooseFiles(accept: string, multiple: boolean): Promise<object[]>
  showNotification(id: number, title: string, body: string, silent: boolean): void
  closeNotification(id: number): void
  setBadge(count: number): Promise<void>
  /** Returns the file input that is to hold the dragged file. */
  prepareDrag(): object
  /** Lays a handle under the pointer and returns its place, or null when the mouse button is up. */
  placeDragHandle(icon: { width: number; height: number; rgba: number[] }): { x: number; y: number } | null
  /** Resolves true when the handle is dragged, and false when the button is let go first. */
  dragOutcome(): Promise<boolean>
}

export type WindowReport =
  | { kind: 'changed' }
  | { kind: 'reloading' }
  | { kind: 'quit-key' }
  | { kind: 'link-menu'; url: string; x: number; y: number }
  | { kind: 'notification'; id: number; event: 'click' | 'close' | 'failed' }
