export interface MessageBoxOptions {
  type: 'info' | 'question' | 'warning'
  /** The application's name unless given. */
  title?: string
  message: string
  detail?: string
  /** From left to right; one that only acknowledges unless given. */
  buttons?: readonly string[]
  /** The button that Enter presses; the first unless given. */
  defaultId?: number
  /** The answer for Escape and for every other way out; the first button unless given. */
  cancelId?: number
  /** Closes the box, which then answers `cancelId`. */
  signal?: AbortSignal
}

export interface FileFilter {
  name: string
  /** Without the dot; `*` stands for any. */
  extensions: readonly string[]
}

export interface SaveDialogOptions {
  title: string
  /** A folder to start in, a file name to propose, or the path of a file. */
  defaultPath?: string
  buttonLabel?: string
  filters?: readonly FileFilter[]
}

export interface OpenDialogOptions extends SaveDialogOptions {
  kind: 'file' | 'folder'
  multiple?: boolean
  showHidden?: boolean
}

/**
 * Dialogs that no script of the page can read or press. While the main window is there they stand over it and keep
 * input from it; without it they stand alone.
 */
export interface Dialogs {
  /** Returns the index of the pressed button. */
  showMessageBox(options: MessageBoxOptions): Promise<number>
  /** Returns the chosen paths, none when cancelled. A folder dialog can also make a new folder. */
  showOpenDialog(options: OpenDialogOptions): Promise<string[]>
  /** Returns nothing when cancelled. The user has agreed to replace a file that exists. */
  showSaveDialog(options: SaveDialogOptions): Promise<string | undefined>
}
