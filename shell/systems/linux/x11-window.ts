/*
 * Shows, hides and constrains a window that belongs to another process, through X11 requests and
 * messages to the window manager. `hide` notes whether the window was maximised, and `show` writes
 * that back before mapping it. Both then poll the window manager's list of windows until the
 * change has arrived there. Requests without a reply go out unanswered, so their failure isn't
 * reported here.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Size } from '../../interface/geometry.ts'
import type { NativeWindow } from '../operating-system.ts'
import { words, type X11Connection } from './x11-connection.ts'

const request = { mapWindow: 8, unmapWindow: 10, changeProperty: 18, deleteProperty: 19, sendEvent: 25 }
const atom = { atom: 4, window: 33, normalHints: 40, sizeHints: 41, transientFor: 68 }
const unmapNotify = 18
/** The event's code, and that its data are 32 bits wide. */
const clientMessage = 33 | (32 << 8)
const toWindowManager = 0x180000
const fromApplication = 1
const hasMinimumSize = 16
const maximizedStates = ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ']
const modalStates = ['_NET_WM_STATE_MODAL', '_NET_WM_STATE_SKIP_TASKBAR']
const lookEveryMs = 10
const mostLooks = 100

/** One of Chromium's windows, handled behind its back. */
export class X11Window implements NativeWindow {
  /** The window manager forgets the state of a hidden window, and reads it anew when the window is shown. */
  private keptStates: number[] | undefined

  constructor(
    private readonly x11: X11Connection,
    readonly id: number,
  ) {}

  async show(): Promise<void> {
    // Has to be written before the window is mapped, since that is when the window manager reads
    // it.
    if (this.keptStates) this.write(await this.x11.atom('_NET_WM_STATE'), atom.atom, this.keptStates)
    this.keptStates = undefined
    this.x11.send(request.mapWindow, words(this.id))
    await this.untilManaged(true)
  }

  async hide(): Promise<void> {
    const maximized = await this.atoms(maximizedStates)
    const states = await this.x11.propertyWords(this.id, '_NET_WM_STATE')
    // A second `hide` in a row finds the states already gone, so the first one's note is kept.
    this.keptStates ??= states.filter(state => maximized.includes(state))
    this.x11.send(request.unmapWindow, words(this.id))
    // A minimised window is unmapped already, so the window manager must be told as well.
    this.tellWindowManager(unmapNotify, this.x11.rootWindow, this.id, 0, 0, 0, 0, 0)
    await this.untilManaged(false)
  }

  async setMinimumSize({ width, height }: Size): Promise<void> {
    const [flags = 0, ...hints] = await this.x11.propertyWords(this.id, 'WM_NORMAL_HINTS')
    const changed = [flags | hasMinimumSize, ...hints.slice(0, 4), width, height, ...hints.slice(6)]
    this.write(atom.normalHints, atom.sizeHints, changed)
  }

  async setModalFor(parent: NativeWindow | undefined): Promise<void> {
    const state = await this.x11.atom('_NET_WM_STATE')
    const modal = await this.atoms(modalStates)
    if (parent) this.write(atom.transientFor, atom.window, [parent.id])
    else this.x11.send(request.deleteProperty, words(this.id, atom.transientFor))
    // One message adds both states with 1 or removes both with 0.
    this.tellWindowManager(clientMessage, this.id, state, parent ? 1 : 0, ...modal, fromApplication, 0)
  }

  /** The window manager acts in its own time. */
  private async untilManaged(wanted: boolean): Promise<void> {
    // Gives up quietly after 100 looks, a second or a little more, so a caller can't hang on a
    // window manager that keeps no such list.
    for (let looks = 0; looks < mostLooks; looks++) {
      const managed = await this.x11.propertyWords(this.x11.rootWindow, '_NET_CLIENT_LIST')
      if (managed.includes(this.id) === wanted) return
      await sleep(lookEveryMs)
    }
  }

  private atoms(names: string[]): Promise<number[]> {
    // The questions are queued and asked in turn, and the atoms come back in the order of the
    // names.
    return Promise.all(names.map(name => this.x11.atom(name)))
  }

  private tellWindowManager(...event: number[]): void {
    // An event is always 32 bytes, so callers must pass exactly eight words and fill up with
    // zeros.
    this.x11.send(request.sendEvent, words(this.x11.rootWindow, toWindowManager, ...event))
  }

  private write(property: number, type: number, values: number[]): void {
    // The 32 is the width of each value in bits, and the length counts values rather than bytes.
    this.x11.send(request.changeProperty, words(this.id, property, type, 32, values.length, ...values))
  }
}
