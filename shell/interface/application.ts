import type { EventSource } from '../../lib/pure/emitter.ts'

/** A step that a listener may call off, before it returns. */
export interface Preventable {
  preventDefault(): void
}

export interface ApplicationEvents {
  'before-quit': [event: Preventable]
  /** The window has closed and the process is about to end. */
  'will-quit': []
  /** The window was closed outside a quit. */
  'window-all-closed': []
  /** Somebody started the application again on the same user-data folder; that process ends by itself. */
  'second-instance': []
  /** The system asks for the window, as a click on a dock icon does. */
  activate: []
}

export interface Application {
  readonly platform: NodeJS.Platform
  readonly events: EventSource<ApplicationEvents>
  /** Rejects with one line for the user when no fitting Chromium starts. Other calls wait for it by themselves. */
  whenReady(): Promise<void>
  /**
   * Tells `before-quit`, closes the window, ends the process; preventing either of the first two calls it off.
   * Ctrl+Q in the window (Command+Q on macOS) does the same.
   */
  quit(): void
  /** Ends the process without asking anybody. */
  exit(code: number): void
  /** Has the program started again once this process ends. `args` are those after the script's path. */
  relaunch(args: readonly string[]): void
}

export interface PowerEvents {
  suspend: []
  resume: []
  'lock-screen': []
  'unlock-screen': []
  /** The system goes down, or the process was told to end by a signal. Unless prevented, the process exits. */
  shutdown: [event: Preventable]
}
