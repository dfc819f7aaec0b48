import type { Emitter } from '../../lib/pure/emitter.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { Bounds, Size } from '../interface/geometry.ts'
import type { WindowEvents, WindowOptions } from '../interface/window.ts'
import type { PageLook } from '../wire/window-helper.ts'
import type { Frame } from './frame.ts'

const events = {
  visible: ['hide', 'show'],
  minimized: ['restore', 'minimize'],
  fullScreen: ['leave-full-screen', 'enter-full-screen'],
  focused: ['blur', 'focus'],
} as const

type Flags = Record<keyof typeof events, boolean>

/**
 * The window's state as the application sees it. It lives here and not in Chromium, so that it can be read at once and
 * a new frame can be given the state of a lost one.
 */
export class WindowState {
  readonly flags: Flags = { visible: false, minimized: false, fullScreen: false, focused: false }
  bounds: Partial<Bounds> & Size
  contentSize: Size
  private frame: Frame | undefined
  private readonly commands = new SerialQueue()
  private commandCount = 0
  private maximized = false
  private pageHasFocus = false
  private wasOpened = false

  constructor(
    private readonly options: WindowOptions,
    private readonly events: Emitter<WindowEvents>,
  ) {
    this.bounds = { width: options.width, height: options.height }
    this.contentSize = { ...this.bounds }
  }

  attach(frame: Frame): void {
    this.frame = frame
    frame.setMinimumSize({ width: this.options.minWidth, height: this.options.minHeight })
    if (this.maximized) this.command(frame => frame.setState('maximized'))
    if (!this.wasOpened) this.change({ visible: true })
    else if (!this.flags.visible) this.hide()
    else if (this.flags.minimized) this.minimize()
    else if (this.flags.fullScreen) this.setFullScreen(true)
    this.wasOpened = true
  }

  detach(): void {
    this.frame = undefined
    this.pageHasFocus = false
    this.change({})
  }

  show(): void {
    if (this.flags.visible) return
    this.command(async frame => {
      const native = await frame.native
      await native?.show()
      await frame.raise()
    })
    this.change({ visible: true, minimized: false })
  }

  hide(): void {
    this.command(async frame => {
      const native = await frame.native
      if (native) await native.hide()
      else await frame.setState('minimized')
    })
    this.change({ visible: false })
  }

  minimize(): void {
    if (!this.flags.visible) return
    this.command(frame => frame.setState('minimized'))
    this.change({ minimized: true })
  }

  raise(): void {
    if (this.flags.visible) this.command(frame => frame.raise())
    this.change({ minimized: false })
  }

  setFullScreen(fullScreen: boolean): void {
    this.command(async frame => {
      const isFullScreen = (await frame.read()).state === 'fullscreen'
      if (fullScreen !== isFullScreen) await frame.setState(fullScreen ? 'fullscreen' : 'normal')
    })
  }

  setBounds(bounds: Partial<Bounds>): void {
    this.bounds = { ...this.bounds, ...bounds }
    this.command(frame => frame.setBounds(bounds))
  }

  /** Resolves when the system has carried out all that was asked so far. */
  settled(): Promise<void> {
    return this.commands.run(async () => {})
  }

  /** Takes what the page has seen, and asks the frame for the rest. */
  observe({ focused, width, height }: Omit<PageLook, 'untouchedMs'>): void {
    const resized = width !== this.contentSize.width || height !== this.contentSize.height
    this.pageHasFocus = focused
    this.contentSize = { width, height }
    this.change({})
    if (resized) this.events.emit('resize')
    this.readFrame()
  }

  private command(work: (frame: Frame) => Promise<void>): void {
    this.commandCount++
    this.withFrame(work)
    this.readFrame()
  }

  private readFrame(): void {
    const { commandCount } = this
    this.withFrame(async frame => {
      const { state, bounds } = await frame.read()
      // A later command has outdated this reading, and is followed by one of its own.
      if (commandCount !== this.commandCount || frame !== this.frame) return
      if (state === 'normal') this.bounds = bounds
      // A hidden window is never maximised, but may come back so.
      if (this.flags.visible && (state === 'normal' || state === 'maximized')) this.maximized = state === 'maximized'
      if (state !== 'minimized') this.change({ fullScreen: state === 'fullscreen' })
      if (this.flags.visible) this.change({ minimized: state === 'minimized' })
      // Where hiding is only minimising, the user can undo it.
      else if (state !== 'minimized' && !(await frame.native)) this.change({ visible: true, minimized: false })
    })
  }

  private withFrame(work: (frame: Frame) => Promise<void>): void {
    // A command fails only when its frame has gone; the next frame is given the state.
    this.commands.run(() => this.frame && work(this.frame)).catch(() => {})
  }

  private change(changes: Partial<Flags>): void {
    const before = { ...this.flags }
    const flags = Object.assign(this.flags, changes)
    flags.focused = this.pageHasFocus && flags.visible && !flags.minimized
    const changed = (Object.keys(events) as (keyof Flags)[]).filter(flag => flags[flag] !== before[flag])
    for (const event of changed.map(flag => events[flag][flags[flag] ? 1 : 0])) this.events.emit(event)
  }
}
