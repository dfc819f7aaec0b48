import { readFile } from 'node:fs/promises'
import { hasFoundUpdate, type UpdateState } from '../../../common/updates/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

interface ReminderDependencies {
  /** Keeps the time of the last reminder across restarts. */
  file: string
  clock: Clock
  /** Whether the user is there to be asked. */
  eligible(): boolean
  /** Returns whether the user wants to see the update. */
  show(version: string): Promise<boolean>
  open(): void
}

export const updateReminderIntervalMs = 6 * 60 * 60_000

/** Points to a pending update, at most once in six hours. */
export class UpdateReminder {
  private shownAt: number | undefined
  private busy = false
  private closed = false

  constructor(private readonly dependencies: ReminderDependencies) {}

  async tick(state: UpdateState): Promise<void> {
    if (this.busy || !state.version || !hasFoundUpdate(state) || !this.mayAsk()) return
    this.busy = true
    try {
      await this.remindIfDue(state.version)
    } finally {
      this.busy = false
    }
  }

  close(): void {
    this.closed = true
  }

  private async remindIfDue(version: string): Promise<void> {
    const { clock, show, open } = this.dependencies
    const now = clock.now()
    this.shownAt ??= await this.readShownAt()
    // A clock that was set back would otherwise silence the reminder until it has caught up.
    if (this.shownAt > now) await this.storeShownAt(now)
    if (!this.mayAsk() || now - this.shownAt < updateReminderIntervalMs) return
    await this.storeShownAt(now)
    if (this.mayAsk() && (await show(version)) && !this.closed) open()
  }

  private mayAsk(): boolean {
    return !this.closed && this.dependencies.eligible()
  }

  private async readShownAt(): Promise<number> {
    const { shownAt } = fieldsOf(parseJson((await unlessMissing(readFile(this.dependencies.file, 'utf8'))) ?? ''))
    return typeof shownAt === 'number' && Number.isFinite(shownAt) && shownAt >= 0 ? shownAt : Number.NEGATIVE_INFINITY
  }

  private async storeShownAt(shownAt: number): Promise<void> {
    await writeAtomic(this.dependencies.file, JSON.stringify({ shownAt }))
    this.shownAt = shownAt
  }
}
