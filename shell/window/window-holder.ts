import { Emitter } from '../../lib/pure/emitter.ts'
import type { NativeWindow } from '../systems/operating-system.ts'
import type { ChromiumWindow } from './chromium-window.ts'
import type { WindowPage } from './window-page.ts'

interface WindowHolderEvents {
  'dom-ready': []
  /** Whatever the shell had put into the page is lost. */
  'document-gone': []
  'input-blocked': []
  /** The window may have come in front of others. */
  surfaced: []
  /** Not when it is only minimised. */
  hidden: []
}

/** Lets the parts of the shell that are made before the main window reach it. */
export class WindowHolder {
  readonly events = new Emitter<WindowHolderEvents>()
  /** While a dialog stands over the window. `input-blocked` tells of each change. */
  isInputBlocked = false
  private held: ChromiumWindow | undefined

  get window(): ChromiumWindow | undefined {
    return this.held
  }

  hold(window: ChromiumWindow): void {
    this.held = window
    window.events.on('dom-ready', () => this.events.emit('dom-ready'))
    window.events.on('dom-ready', () => this.isInputBlocked && this.blockInput(true))
    window.events.on('navigation', () => this.events.emit('document-gone'))
    window.events.on('page-destroyed', () => this.events.emit('document-gone'))
    for (const name of ['show', 'restore', 'focus'] as const) window.events.on(name, () => this.events.emit('surfaced'))
    for (const name of ['hide', 'closed'] as const) window.events.on(name, () => this.events.emit('hidden'))
  }

  async nativeOnScreen(): Promise<NativeWindow | undefined> {
    return this.held?.nativeOnScreen()
  }

  blockInput(blocked: boolean): void {
    this.isInputBlocked = blocked
    // Without a document there is no input, and the next one is told at its `dom-ready`.
    this.held?.page?.helper.call('blockInput', blocked).catch(() => {})
    this.events.emit('input-blocked')
  }

  /** Throws while there is no document to talk to. */
  livePage(): WindowPage {
    if (!this.held) throw new Error('There is no window')
    return this.held.livePage()
  }
}
