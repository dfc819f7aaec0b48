import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Browser } from '../chromium/chromium.ts'
import type { Session } from '../chromium/session.ts'
import type { Bounds, Size } from '../interface/geometry.ts'
import type { NativeWindow, OperatingSystem } from '../systems/operating-system.ts'

const lookEveryMs = 20
const mostLooks = 50
/** Where the desktop draws no shadows, Chromium draws a rim of 4 px that counts as window. */
const rim = 8

export type FrameState = Protocol.Browser.WindowState

/** The system's window around a page of Chromium's. */
export class Frame {
  readonly native: Promise<NativeWindow | undefined>

  constructor(
    private readonly browser: Browser,
    private readonly page: Session,
    system: OperatingSystem,
  ) {
    // It fails only when Chromium has gone, and the window with it.
    this.native = this.findNative(system).catch(() => undefined)
  }

  /** Asks the browser and not the page, which may be busy or dead. */
  async read(): Promise<{ windowId: number; state: FrameState; bounds: Bounds }> {
    const { targetId } = this.page
    const { windowId, bounds } = await this.browser.session.send('Browser.getWindowForTarget', { targetId })
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState: state = 'normal' } = bounds
    return { windowId, state, bounds: { x, y, width, height } }
  }

  setMinimumSize({ width, height }: Size): void {
    // It fails only when the window has closed meanwhile.
    this.native.then(native => native?.setMinimumSize({ width: width + rim, height: height + rim })).catch(() => {})
  }

  async setBounds({ x: left, y: top, width, height }: Partial<Bounds>): Promise<void> {
    await this.setState('normal')
    await this.change({ left, top, width, height })
  }

  async setState(wanted: FrameState): Promise<void> {
    const { state } = await this.read()
    if (state === wanted) return
    // Chromium goes from one special state to another only by way of the normal one.
    const direct = state === 'normal' || wanted === 'normal' || (state === 'maximized' && wanted !== 'maximized')
    if (!direct) await this.setState('normal')
    await this.change({ windowState: wanted })
    await this.waitFor(now => now !== (direct ? state : 'normal'))
  }

  /** Brings a minimised window back as it was, also when it was maximised. */
  async raise(): Promise<void> {
    await this.page.send('Page.bringToFront')
    await this.waitFor(state => state !== 'minimized')
  }

  private async change(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await this.read()
    await this.browser.session.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** The window manager acts after Chromium has answered, and may also refuse. */
  private async waitFor(isReached: (state: FrameState) => boolean): Promise<void> {
    for (let looks = 0; looks < mostLooks && !isReached((await this.read()).state); looks++) await sleep(lookEveryMs)
  }

  private async findNative(system: OperatingSystem): Promise<NativeWindow | undefined> {
    const { processInfo } = await this.browser.session.send('SystemInfo.getProcessInfo')
    const pid = processInfo.find(process => process.type === 'browser')?.id
    return pid ? system.claimNewWindow?.(pid) : undefined
  }
}
