/*
 * Takes an application through three stages, from running over quitting to ended. `quit` asks the
 * listeners of `before-quit`, then closes the adopted window, and only when neither was prevented
 * emits `will-quit` and goes on to `exit`. `exit` asks nobody and hands the code and any relaunch
 * arguments to the injected `end`, once.
 */
import { Emitter } from '../../lib/pure/emitter.ts'
import type { Application, ApplicationEvents } from '../interface/application.ts'
import type { MainWindow } from '../interface/window.ts'
import { isAllowed } from './preventable.ts'

export interface Ending {
  code: number
  relaunchArgs: readonly string[] | undefined
}

interface ApplicationLifeDependencies {
  platform: NodeJS.Platform
  ready: Promise<unknown>
  end(ending: Ending): void
}

/** The order in which an application ends. */
export class ApplicationLife implements Application {
  readonly events = new Emitter<ApplicationEvents>()
  readonly platform: NodeJS.Platform
  private window: MainWindow | undefined
  private stage: 'running' | 'quitting' | 'ended' = 'running'
  private relaunchArgs: readonly string[] | undefined

  constructor(private readonly dependencies: ApplicationLifeDependencies) {
    this.platform = dependencies.platform
  }

  adopt(window: MainWindow): void {
    if (this.window) throw new Error('The application has its window already')
    this.window = window
    window.events.on('closed', () => {
      // The window's other listeners hear of its end first.
      if (this.stage === 'running') queueMicrotask(() => this.events.emit('window-all-closed'))
    })
  }

  async whenReady(): Promise<void> {
    await this.dependencies.ready
  }

  quit(): void {
    if (this.stage !== 'running') return
    if (!isAllowed(event => this.events.emit('before-quit', event)) || !this.closeWindow()) return
    this.events.emit('will-quit')
    this.exit(0)
  }

  exit(code: number): void {
    if (this.stage === 'ended') return
    this.stage = 'ended'
    this.dependencies.end({ code, relaunchArgs: this.relaunchArgs })
  }

  relaunch(args: readonly string[]): void {
    // Ends nothing by itself: the arguments wait for `exit`, and a later call replaces them.
    this.relaunchArgs = args
  }

  private closeWindow(): boolean {
    // A listener of `before-quit` may have ended the application itself.
    if (this.stage !== 'running') return false
    // Set before the close, so that the window's `closed` event doesn't lead to
    // `window-all-closed` and a nested `quit` returns at once.
    this.stage = 'quitting'
    this.window?.close()
    // Read straight after `close`, so a window that isn't destroyed by then counts as prevented.
    // Without a window there is nothing to wait for.
    const closed = this.window?.isDestroyed() ?? true
    // Makes a prevented quit repeatable. A `close` listener may have called `exit`, and then the
    // stage must stay `ended`.
    if (!closed && this.stage === 'quitting') this.stage = 'running'
    return closed
  }
}
