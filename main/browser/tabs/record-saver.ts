import type { BrowserTaskRecord } from '../../../common/browser/index.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { Timers } from '../../../lib/waiting/timers.ts'
import type { BrowserTask } from './browser-task.ts'

const saveDelayMs = 150

interface RecordSaverDependencies {
  timers: Timers
  write(taskId: string, record: BrowserTaskRecord): Promise<void>
  failed(task: BrowserTask): void
}

/** Stores a task's tabs shortly after they have changed, one write at a time. */
export class RecordSaver {
  private readonly writes = new SerialQueue()
  private readonly cancelTimers = new Map<BrowserTask, () => void>()
  /** Their last write has failed. */
  private readonly unstored = new Set<BrowserTask>()
  private readonly deleted = new WeakSet<BrowserTask>()

  constructor(private readonly dependencies: RecordSaverDependencies) {}

  save(task: BrowserTask): void {
    if (this.cancelTimers.has(task)) return
    const cancel = this.dependencies.timers.after(saveDelayMs, () => this.persist(task))
    this.cancelTimers.set(task, cancel)
  }

  /** Nothing more is stored for it, not even a write that is already queued. */
  forget(task: BrowserTask): void {
    this.deleted.add(task)
  }

  /** Writes at once what waits for its timer, and once more what could not be written. */
  flush(): Promise<void> {
    for (const task of new Set([...this.cancelTimers.keys(), ...this.unstored])) this.persist(task)
    return this.writes.idle()
  }

  private persist(task: BrowserTask): void {
    const { write, failed } = this.dependencies
    this.cancelTimers.get(task)?.()
    this.cancelTimers.delete(task)
    this.unstored.delete(task)
    const record = task.toRecord()
    // The id is read when the write's turn has come, so that a renamed task is never stored under its old one.
    const store = () => (this.deleted.has(task) ? undefined : write(task.id, record))
    this.writes.run(store).catch(() => {
      this.unstored.add(task)
      failed(task)
    })
  }
}
