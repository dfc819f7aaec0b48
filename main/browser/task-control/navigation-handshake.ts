/*
 * Asks the window a question under a fresh id and holds the caller until an answer with that id
 * arrives. prepare stores a deferred reply, acknowledge settles it, and a timeout or close rejects
 * it.
 */
import { fieldsOf } from '../../../lib/pure/records.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { Push } from '../../core/index.ts'

const limitMs = 10_000

/** Has the window save what the user is editing, before another task takes its place. */
export class NavigationHandshake {
  private readonly waiting = new Map<unknown, Deferred<void>>()
  private readonly timers = new Timers()

  constructor(private readonly dependencies: { push: Push; newId(): string }) {}

  async prepare(taskId: string): Promise<void> {
    const id = this.dependencies.newId()
    const reply = deferred()
    const cancelTimeout = this.timers.after(limitMs, () => reply.reject(new Error('DRAFT_SAVE_TIMEOUT')))
    // Stored before the push, so that even an answer given during the push finds its entry.
    this.waiting.set(id, reply)
    try {
      this.dependencies.push('vrd:task-navigation-prepare', { id, taskId })
      await reply.promise
    } finally {
      cancelTimeout()
      this.waiting.delete(id)
    }
  }

  acknowledge(report: unknown): void {
    const { id, error } = fieldsOf(report)
    // An id that is unknown, or whose wait has ended, finds no entry and is ignored.
    if (error) this.waiting.get(id)?.reject(new Error('DRAFT_SAVE_FAILED'))
    else this.waiting.get(id)?.resolve()
  }

  close(): void {
    this.timers.close()
    // Each rejection wakes a prepare, whose finally block removes the entry.
    for (const reply of this.waiting.values()) reply.reject(new Error('SERVICE_CLOSED'))
  }
}
