/*
 * Works through a waiting list of upload tasks and clears up after cancelled ones. `enqueue` adds
 * a task and `pump` starts the next when `active` is free; the end of a run frees it and pumps
 * again. Work is stopped by aborting its signal, which only asks: `active` and `cleanups` keep it
 * until it has really ended, and `idle` waits for that.
 */
import { isRunningPhase } from '../../../../common/drive/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import type { DriveSession } from '../drive-session.ts'
import type { RunDependencies } from '../run/run-context.ts'
import { type BatchMetric, pausedMessage, runTask } from '../run/run-task.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import { releaseEntry } from '../upload/releases.ts'

export interface TransferQueueDependencies extends RunDependencies {
  findAccountKey(): string | undefined
  openSession(signal: AbortSignal): Promise<DriveSession>
  metric(metric: BatchMetric, accountKey: string): void
}

interface Work {
  task: TransferTask
  controller: AbortController
  /**
   * Set once it opens, so that the watch in `start` can see it lapse.
   */
  session?: DriveSession
  /** Never rejects. */
  ended?: Promise<void>
}

const accountWatchMs = 200

const stop = (work: Work, message: string) => work.controller.abort(new DesktopError('CLOUD_PAUSED', message))
const logFailure = (error: unknown) => console.error('A transfer could not be recorded:', error)

/** Runs one task at a time. The cleanups of cancelled tasks run beside it. */
export class TransferQueue {
  private waiting: TransferTask[] = []
  private active?: Work
  private readonly cleanups = new Map<string, Work>()
  private readonly timers = new Timers()
  private closed = false

  constructor(private readonly dependencies: TransferQueueDependencies) {}

  /**
   * By id, since each request wraps the task anew. A paused run counts as active until it has
   * ended.
   */
  isActive({ id }: TransferTask): boolean {
    return this.active?.task.id === id
  }

  enqueue(task: TransferTask): void {
    if (this.closed || this.isActive(task) || this.waiting.some(({ id }) => id === task.id)) return
    // Before `pump`, which may start the run at once; a phase that the run sets must not be
    // overwritten.
    task.patch({ phase: task.read().scanned ? 'queued' : 'scanning', message: undefined })
    this.waiting.push(task)
    this.pump()
  }

  /** A click that comes just after the end must not bring a finished or cancelled task back. */
  pause(task: TransferTask): void {
    this.withdraw(task, '传输已暂停。')
    if (isRunningPhase(task.read().phase)) task.pause()
  }

  cancel(task: TransferTask): void {
    // A cancel during the cleanup changes nothing, but one after a failed cleanup starts it again.
    if (this.cleanups.has(task.id)) return
    // The cleanup waits for the run, which could otherwise still be uploading what is being
    // released.
    const runEnded = this.isActive(task) ? this.active?.ended : undefined
    this.withdraw(task, '任务已取消。')
    task.patch({ phase: 'cancelled', cleanupPending: true, message: '正在核对并取消未完成上传…' })
    const cleanup: Work = { task, controller: new AbortController() }
    this.cleanups.set(task.id, cleanup)
    cleanup.ended = this.cleanUp(cleanup, runEnded)
      .catch(logFailure)
      .finally(() => this.cleanups.delete(task.id))
  }

  pauseAll(): void {
    const { active } = this
    // Emptied before the run is stopped, so that its end finds nothing to start.
    const waiting = this.waiting.splice(0)
    for (const cleanup of this.cleanups.values()) stop(cleanup, '取消清理已暂停。')
    if (active) stop(active, '传输已暂停。')
    for (const task of waiting) task.pause()
    if (active && isRunningPhase(active.task.read().phase)) active.task.pause(pausedMessage)
  }

  async idle(): Promise<void> {
    // Asked again after each wait, since a cleanup may have been added meanwhile.
    while (this.active || this.cleanups.size > 0) {
      await Promise.all([this.active, ...this.cleanups.values()].map(work => work?.ended))
    }
  }

  async close(): Promise<void> {
    this.closed = true
    this.timers.close()
    this.pauseAll()
    await this.idle()
  }

  private withdraw(task: TransferTask, reason: string): void {
    this.waiting = this.waiting.filter(({ id }) => id !== task.id)
    if (this.active?.task.id === task.id) stop(this.active, reason)
  }

  private pump(): void {
    while (!this.active && !this.closed) {
      const task = this.waiting.shift()
      if (!task) return
      // A task whose account has gone is paused, and the loop goes on to the one behind it.
      if (this.isOfCurrentAccount(task)) this.start(task)
      else task.pause()
    }
  }

  private start(task: TransferTask): void {
    const run: Work = { task, controller: new AbortController() }
    // A session can end while nothing moves, as during a stalled PUT.
    const stopWatching = this.timers.every(accountWatchMs, () => {
      // This stops the cleanups and the waiting tasks too, within about 200 ms of the change.
      if (!this.isOfCurrentAccount(task) || run.session?.holds === false) this.pauseAll()
    })
    this.active = run
    const openSession = () => this.openSession(run)
    run.ended = runTask(task, { ...this.dependencies, openSession }, run.controller.signal)
      .then(metric => this.dependencies.metric(metric, task.store.accountKey))
      .finally(() => {
        stopWatching()
        // Cleared before `pump`, which starts nothing while a run is active. The catch comes last,
        // so that a failure in here is logged too.
        this.active = undefined
        task.publish({ force: true })
        this.pump()
      })
      .catch(logFailure)
  }

  private async cleanUp(cleanup: Work, runEnded?: Promise<void>): Promise<void> {
    const { task } = cleanup
    try {
      await runEnded
      const session = await this.openSession(cleanup)
      for await (const file of task.entries({ kind: 'file' })) await releaseEntry(task, file, () => session)
      task.patch({ cleanupPending: false, message: '已取消。成功保存的云盘内容仍然保留。' })
    } catch {
      // `cleanupPending` stays true, for a stopped cleanup as well as for a failed one.
      task.patch({ message: '部分预占尚未释放；联网后再次点击取消可继续清理。' })
    }
  }

  private async openSession(work: Work): Promise<DriveSession> {
    work.session = await this.dependencies.openSession(work.controller.signal)
    return work.session.requireAccount(work.task.store.accountKey)
  }

  private isOfCurrentAccount({ store }: TransferTask): boolean {
    return store.accountKey === this.dependencies.findAccountKey()
  }
}
