import type { PresencePhase, WindowPresence } from '../../../common/presence.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import type { MainWindow } from '../../../shell/index.ts'

interface QuitSteps {
  confirm(): Promise<boolean>
  stop(): Promise<void>
  finish(): void
}

/** Knows whether the user is looking at the window, and how far a quit has come. */
export class PresenceCoordinator {
  readonly events = new Emitter<{ change: [WindowPresence] }>()
  private phase: PresencePhase = 'running'
  private sessionActive = true
  private pendingQuit: Promise<boolean> | undefined
  private cancelPendingHide: (() => void) | undefined

  constructor(
    private readonly mainWindow: { readonly current: MainWindow | undefined },
    private readonly platform: NodeJS.Platform,
  ) {}

  presence(): WindowPresence {
    const window = this.mainWindow.current
    return {
      phase: this.phase,
      visible: window?.isVisible() ?? false,
      minimized: window?.isMinimized() ?? false,
      focused: this.sessionActive && (window?.isFocused() ?? false),
    }
  }

  readonly publish = (): void => this.events.emit('change', this.presence())

  /** A locked screen takes the user away, although the window keeps its focus. */
  setSessionActive(active: boolean): void {
    this.sessionActive = active
    this.publish()
  }

  setPhase(phase: PresencePhase): void {
    if (phase !== 'running') this.cancelPendingHide?.()
    this.phase = phase
    this.publish()
  }

  /** The user closes the window. Returns whether that was taken care of; if not, it may really close. */
  close(toBackground: boolean): boolean {
    if (this.phase === 'quitting' || this.phase === 'osEnding') return false
    if (this.phase !== 'running' || this.cancelPendingHide) return true
    const window = this.mainWindow.current
    if (!toBackground) window?.minimize()
    else if (this.platform === 'darwin' && window?.isFullScreen()) this.hideAfterFullScreen(window)
    else window?.hide()
    this.publish()
    return true
  }

  readonly show = (): void => {
    this.cancelPendingHide?.()
    const window = this.mainWindow.current
    if (!window || (this.phase !== 'running' && this.phase !== 'confirmingQuit')) return
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
    this.publish()
  }

  /** Returns whether the application went on to quit. A second request joins the first. */
  requestQuit(steps: QuitSteps): Promise<boolean> {
    if (this.pendingQuit) return this.pendingQuit
    if (this.phase !== 'running') return Promise.resolve(false)
    this.pendingQuit = this.quit(steps).finally(() => {
      this.pendingQuit = undefined
    })
    return this.pendingQuit
  }

  private async quit({ confirm, stop, finish }: QuitSteps): Promise<boolean> {
    this.show()
    this.setPhase('confirmingQuit')
    try {
      // The system may have begun to end the session while the question stood.
      if (!(await confirm()) || this.phase !== 'confirmingQuit') return false
      this.setPhase('quitting')
    } finally {
      if (this.phase === 'confirmingQuit') this.setPhase('running')
    }
    await stop()
    finish()
    return true
  }

  /** On macOS a window that is hidden in full screen leaves a black screen behind. */
  private hideAfterFullScreen(window: MainWindow): void {
    let nextTurn: NodeJS.Immediate | undefined
    const cancel = () => {
      clearImmediate(nextTurn)
      for (const unsubscribe of subscriptions) unsubscribe()
      this.cancelPendingHide = undefined
    }
    const hide = () => {
      cancel()
      window.hide()
      this.publish()
    }
    const subscriptions = [
      window.events.on('closed', cancel),
      window.events.on('leave-full-screen', () => {
        nextTurn = setImmediate(hide)
      }),
    ]
    this.cancelPendingHide = cancel
    try {
      window.setFullScreen(false)
    } catch (error) {
      cancel()
      throw error
    }
  }
}
