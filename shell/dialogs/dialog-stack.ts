import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import type { Frame } from '../window/frame.ts'
import type { WindowHolder } from '../window/window-holder.ts'

/**
 * Keeps each dialog modal for the one before it, and the first for the main window. The window manager forgets that
 * when the main window is hidden, and a dialog behind a window that takes no input leaves the user stuck.
 */
export class DialogStack {
  private readonly frames = new Set<Frame>()
  private readonly queue = new SerialQueue()

  constructor(private readonly holder: WindowHolder) {
    holder.events.on('surfaced', () => this.arrange({ raise: true }))
    holder.events.on('hidden', () => this.arrange({ raise: false }))
  }

  add(frame: Frame): void {
    this.frames.add(frame)
    this.arrange({ raise: true })
  }

  remove(frame: Frame): void {
    this.frames.delete(frame)
    this.arrange({ raise: false })
  }

  private arrange({ raise }: { raise: boolean }): void {
    if (this.frames.size === 0) return
    const work = async () => {
      let parent = await this.holder.nativeOnScreen()
      for (const frame of this.frames) {
        const native = await frame.native
        await native?.setModalFor(parent)
        parent = native
      }
      if (raise) await [...this.frames].at(-1)?.raise()
    }
    // It fails only when a dialog has closed meanwhile, and then the rest is arranged anew.
    this.queue.run(work).catch(() => {})
  }
}
