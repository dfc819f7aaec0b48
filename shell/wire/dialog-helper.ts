// The shell's script in a dialog's window.

export interface MessageBoxView {
  type: 'info' | 'question' | 'warning'
  title: string
  message: string
  detail: string
  buttons: readonly string[]
  defaultId: number
  cancelId: number
}

export interface FolderEntry {
  name: string
  path: string
  isFolder: boolean
}

export interface PathChooserView {
  title: string
  acceptLabel: string
  /** A folder's path, or that of the file to save. */
  path: string
  parent: string | null
  entries: FolderEntry[]
  problem: string
}

export type PathChooserAction =
  { kind: 'open' | 'accept'; path: string } | { kind: 'make-folder'; name: string } | { kind: 'cancel' }

export interface DialogHelper {
  /** Returns the height that the box needs. */
  drawMessageBox(view: MessageBoxView): number
  /** Also takes the maximise button away. */
  fixSize(): void
  pressedButton(): Promise<number>
  /** Draws the chooser and resolves to what the user does next. */
  askPathChooser(view: PathChooserView): Promise<PathChooserAction>
}
