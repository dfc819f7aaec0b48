import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'

/** Returns whether its view may be left, after it saved or the user agreed. */
export type Guard = () => boolean | Promise<boolean>

/** Lets switches happen one at a time, once every guard has agreed. Of those that wait, only the newest happens. */
export class NavigationSwitchGuard {
  private readonly guards = new Set<Guard>()
  private sequence = 0
  private queue = new SerialQueue()

  constructor(
    private readonly confirmFiles: Guard,
    private readonly report: (text: string) => void = () => {},
  ) {}

  register(guard: Guard): Unsubscribe {
    this.guards.add(guard)
    return () => void this.guards.delete(guard)
  }

  /** No request made so far will run its action, and the next one doesn't wait for them. */
  invalidate(): void {
    this.sequence++
    this.queue = new SerialQueue()
  }

  /** Returns whether the action ran. */
  request(action: () => unknown): Promise<boolean> {
    const ticket = ++this.sequence
    const isCurrent = () => ticket === this.sequence
    return this.queue.run(async () => {
      try {
        if (!(await this.allAgree(isCurrent)) || !isCurrent()) return false
        await action()
        return true
      } catch {
        if (isCurrent()) this.report('切换尚未完成，请确认内容已保存后重试。')
        return false
      }
    })
  }

  private async allAgree(isCurrent: () => boolean): Promise<boolean> {
    if (!isCurrent() || !(await this.confirmFiles())) return false
    for (const guard of [...this.guards]) {
      if (!isCurrent()) return false
      if (this.guards.has(guard) && !(await guard())) return false
    }
    return true
  }
}
