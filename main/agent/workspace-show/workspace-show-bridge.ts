/*
 * Pairs each show request with the window's reply by request id. `show` registers the request,
 * pushes it and waits, while a timer keeps checking that the caller may go on, the window is
 * visible and time remains. `acknowledge` settles the wait from outside, and whichever comes first
 * decides the outcome.
 */
import type { WorkspaceShowReply, WorkspaceShowRequest } from '../../../common/agent/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { Timers } from '../../../lib/waiting/timers.ts'

const watchIntervalMs = 100

export interface WorkspaceShowBridgeDependencies {
  /** Shown, not minimised, and in focus. */
  isWindowVisible(): boolean
  push(request: WorkspaceShowRequest): void
  clock: Clock
}

/** Asks the window to show something, and waits for its reply only as long as the user is looking. */
export class WorkspaceShowBridge {
  /**
   * The key is `unknown` because `acknowledge` looks up an id whose type it has not checked.
   */
  private readonly waiting = new Map<
    unknown,
    { request: WorkspaceShowRequest; resolve(reply: WorkspaceShowReply): void }
  >()
  private readonly timers = new Timers()

  constructor(private readonly dependencies: WorkspaceShowBridgeDependencies) {}

  async show(request: WorkspaceShowRequest, { check }: { check(): Promise<void> }): Promise<WorkspaceShowReply> {
    const checkVisible = async () => {
      await check()
      if (!this.dependencies.isWindowVisible()) throw new Error('UI_NOT_VISIBLE')
    }
    await checkVisible()

    const answer = deferred<WorkspaceShowReply>()
    // Turns the expiry into a point on the monotonic clock, so a change of system time doesn't
    // stretch this wait. At 5,000 there, with 15,000 left, the deadline is 20,000.
    const deadline = performance.now() + request.expiresAt - this.dependencies.clock.now()
    const watch = async () => {
      await checkVisible()
      if (performance.now() > deadline) throw new Error('UI_NOT_VISIBLE')
    }
    // Must precede the push, since the reply may arrive before `push` returns.
    this.waiting.set(request.requestId, { request, resolve: answer.resolve })
    const stopWatching = this.timers.every(watchIntervalMs, () => void watch().catch(answer.reject))
    try {
      this.dependencies.push(request)
      const reply = await answer.promise
      // The window may have been hidden since the last tick, so the reply alone doesn't count as
      // shown.
      await checkVisible()
      return reply
    } finally {
      stopWatching()
      this.waiting.delete(request.requestId)
    }
  }

  acknowledge(reply: unknown): void {
    const { requestId, taskId, view } = fieldsOf(reply)
    const show = this.waiting.get(requestId)
    // A reply that is unknown, late or about another task or view is dropped, and the request goes
    // on waiting.
    if (!show || show.request.taskId !== taskId || show.request.view !== view || this.hasExpired(show.request)) return
    show.resolve(reply as WorkspaceShowReply)
  }

  private hasExpired({ expiresAt }: WorkspaceShowRequest): boolean {
    return this.dependencies.clock.now() > expiresAt
  }
}
