import { setTimeout as sleep } from 'node:timers/promises'
import type { NativeWindow } from '../operating-system.ts'
import { X11Connection } from './x11-connection.ts'
import { X11Window } from './x11-window.ts'

const lookEveryMs = 25
const mostLooks = 200

/** Finds Chromium's windows on an X11 display. */
export class X11Windows {
  private readonly connection: Promise<X11Connection>
  private readonly claimed = new Set<string>()

  constructor(env: NodeJS.ProcessEnv) {
    this.connection = X11Connection.open(env)
  }

  /** Returns nothing without a display or a window manager. */
  async claimNew(pid: number): Promise<NativeWindow | undefined> {
    try {
      const x11 = await this.connection
      if ((await x11.propertyWords(x11.rootWindow, '_NET_SUPPORTING_WM_CHECK')).length === 0) return undefined
      for (let looks = 0; looks < mostLooks; looks++) {
        for (const id of await x11.propertyWords(x11.rootWindow, '_NET_CLIENT_LIST')) {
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
    // Without a display there is nothing to close.
    this.connection.then(x11 => x11.close()).catch(() => {})
  }
}

async function isApplicationWindow(x11: X11Connection, id: number, pid: number): Promise<boolean> {
  try {
    const [owner] = await x11.propertyWords(id, '_NET_WM_PID')
    // Chromium's own dialogs have the same owner, but not an installed application's class.
    return owner === pid && String(await x11.property(id, 'WM_CLASS')).startsWith('crx_')
  } catch {
    // It closed since it was listed.
    return false
  }
}
