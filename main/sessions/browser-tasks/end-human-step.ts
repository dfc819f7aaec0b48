/*
 * Ends what a browser task has going on: endBrowserQuestion terminates an open question and waits
 * for it to be cancelled, and cancelBrowserTask pauses the queue and stops the turn. Both repeat
 * the caller's check around their waits, so a request that is no longer wanted stops at the next
 * one.
 */
import { pauseQueue, pauseReasons } from '../../../common/workbench/index.ts'
import { poll } from '../../../lib/waiting/poll.ts'
import { composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { type ControlCheck, checkExecution, findExecution } from './executions.ts'
import { OwnerFence } from './owner-fence.ts'
import { type BrowserTask, checkBrowserTask, taskUnavailable } from './task-checks.ts'

const terminationLimitMs = 10_000

export interface QuestionEnding {
  key: string
  expectedRevision: number
  submissionId: string
  check: ControlCheck
  executionTaskId?: string
}

/** Ends the question with which the agent asked for a human step, without an answer. */
export async function endBrowserQuestion(context: SessionContext, task: BrowserTask, ending: QuestionEnding) {
  const { key, expectedRevision, submissionId, check } = ending
  const { execution } = await checkExecution(context, task)
  // The check is part of the condition, so a withdrawn request also ends the polling, by throwing.
  async function isCancelled(): Promise<boolean> {
    await check()
    return execution.state.interactions?.hitl?.[key]?.status === 'cancelled'
  }
  await check()
  await execution.hitl.action({ operation: 'terminate', key, expectedRevision, submissionId })

  // Looks every 50 ms for up to 10 seconds. After that the question is reconciled once and looked
  // at a last time before the call fails as pending.
  if (await poll(isCancelled, { everyMs: 50, limitMs: terminationLimitMs })) return
  await execution.reconcileHitl(key)
  if (!(await isCancelled())) throw new Error('HITL_SUBMISSION_PENDING')
}

/** Stops the turn that the user saw, and no later one. */
export async function cancelBrowserTask(context: SessionContext, task: BrowserTask, check: ControlCheck) {
  const fence = new OwnerFence(context, task.accountKey)
  const root = context.runtimes.get(task.taskId)
  const execution = findExecution(context, task)
  if (!execution) throw taskUnavailable()
  // Remembered before the queue is entered, because another turn may start while this waits there.
  const { turnId } = execution.state
  async function checkStillWanted(): Promise<void> {
    await check()
    fence.check()
  }

  await context.queue.run(async () => {
    const connection = await checkBrowserTask(context, task)
    await checkStillWanted()
    // The connection, the execution and the turn must all be those from the time of the call. A
    // changed turn id alone is enough to refuse.
    if (connection !== root || findExecution(context, task) !== execution || execution.state.turnId !== turnId) {
      throw new Error('STALE_CONTROL')
    }
    // Paused and saved before the stop, since the end of a turn would otherwise let the next
    // queued message start.
    pauseQueue(composerOf(context.data, task.taskId), pauseReasons.browserCancelled)
    await context.persist()
    await checkStillWanted()
    await execution.stop()
    await checkStillWanted()
    await context.persist()
    context.events.emit('change')
  })
}
