import { setTimeout as sleep } from 'node:timers/promises'
import type { Size } from '../../interface/geometry.ts'
import type { NativeWindow } from '../operating-system.ts'
import { words, X11Connection } from './x11-connection.ts'

const request = { mapWindow: 8, unmapWindow: 10, changeProperty: 18, sendEvent: 25 }
const atom = { window: 33, normalHints: 40, sizeHints: 41, transientFor: 68 }
const unmapNotify = 18
const toWindowManager = 0x180000
const hasMinimumSize = 16
const lookEveryMs = 25
const mostLooks = 200

/** Finds Chromium's windows on an X11 display. */
export class X11Windows {
  private readonly connection: Promise<X11Connection>
  private readonly claimed = new Set<string>()

  constructor(env: NodeJS.ProcessEnv) {
    this.connection = X11Connection.open(env)
  }

  /** Answers nothing without a display or a window manager. */
  async claimNew(pid: number): Promise<NativeWindow | undefined> {
    try {
      const x11 = await this.connection
      if ((await readWords(x11, x11.rootWindow, '_NET_SUPPORTING_WM_CHECK')).length === 0) return undefined
      for (let looks = 0; looks < mostLooks; looks++) {
        for (const id of await readWords(x11, x11.rootWindow, '_NET_CLIENT_LIST')) {
          if (!(await isApplicationWindow(x11, id, pid)) || this.claimed.has(`${pid} ${id}`)) continue
          this.claimed.add(`${pid} ${id}`)
          return new X11Window(x11, id)
        }
        await sleep(lookEveryMs, undefined, { ref: false })
      }
    } catch {
      // The window works without: it is minimised instead of hidden, and has no minimum size.
    }
    return undefined
  }

  close(): void {
    this.connection.then(x11 => x11.close()).catch(() => {})
  }
}

class X11Window implements NativeWindow {
  constructor(
    private readonly x11: X11Connection,
    readonly id: number,
  ) {}

  show(): void {
    this.x11.send(request.mapWindow, words(this.id))
  }

  hide(): void {
    const root = this.x11.rootWindow
    this.x11.send(request.unmapWindow, words(this.id))
    // A minimised window is unmapped already, so the window manager must be told as well.
    this.x11.send(request.sendEvent, words(root, toWindowManager, unmapNotify, root, this.id, 0, 0, 0, 0, 0))
  }

  async setMinimumSize({ width, height }: Size): Promise<void> {
    const [flags = 0, ...hints] = await readWords(this.x11, this.id, 'WM_NORMAL_HINTS')
    const changed = [flags | hasMinimumSize, ...hints.slice(0, 4), width, height, ...hints.slice(6)]
    this.write(atom.normalHints, atom.sizeHints, changed)
  }

  keepAbove(parent: NativeWindow): void {
    this.write(atom.transientFor, atom.window, [parent.id])
  }

  private write(property: number, type: number, values: number[]): void {
    this.x11.send(request.changeProperty, words(this.id, property, type, 32, values.length, ...values))
  }
}

async function isApplicationWindow(x11: X11Connection, id: number, pid: number): Promise<boolean> {
  try {
    const [owner] = await readWords(x11, id, '_NET_WM_PID')
    // Chromium's own dialogs have the same owner, but not an installed application's class.
    return owner === pid && String(await x11.property(id, 'WM_CLASS')).startsWith('crx_')
  } catch {
    // It closed since it was listed.
    return false
  }
}

async function readWords(x11: X11Connection, window: number, name: string): Promise<number[]> {
  return [...new Uint32Array(Uint8Array.from(await x11.property(window, name)).buffer)]
}
