/*
 * Leads a lease from the human phase through resuming to agent. recover lets one attempt run for
 * an operation, and attempt takes the authority, runs the stages and then either hands over or
 * pauses again. Each stage is checked before and after, because the lease can change during every
 * wait. A lease that another step has taken over is left as that step made it.
 */
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { type BrowserControlLease, codeOr, type ResumeSource, staleControl } from './lease.ts'
import { passes, type TaskControl } from './task-control.ts'
import { withinLimit } from './within-limit.ts'

export interface ResumeOptions {
  source: ResumeSource
  /** Throws when the caller's context has gone. */
  check(): Promise<void>
  /** Waits until the agent can be given the browser. */
  ready?(): Promise<unknown>
  /** Looks at the page afresh, and returns the step that completes this after the agent was told. */
  observe(): Promise<() => Promise<unknown>>
  /** Tells the agent that it may go on. */
  notify?(): Promise<unknown>
  /**
   * Applies separately to waiting for the agent and to telling it, so the two together may take
   * twice as long.
   */
  dispatchTimeoutMs?: number
  observationTimeoutMs?: number
}

/** Gives the browser back to the agent. Whoever names the same operation meanwhile joins the attempt. */
export function recover(control: TaskControl, operationId: string, options: ResumeOptions): Promise<void> {
  // The options of a caller who joins are ignored, its source included: the first caller's decide.
  if (control.attempt?.operationId === operationId) return control.attempt.outcome
  const outcome = attempt(control, operationId, options).finally(() => {
    // A rename may have dropped this attempt and a newer one begun, which must stay.
    if (control.attempt?.outcome === outcome) control.attempt = undefined
  })
  // A request that is refused must not take the place of the attempt that runs.
  if (control.lease.operationId === operationId) control.attempt = { operationId, outcome }
  return outcome
}

export async function observationFailed(control: TaskControl, epoch: number, message: string): Promise<void> {
  if (control.lease.phase !== 'resuming' || control.lease.epoch !== epoch) return
  const code = codeOr('PAGE_UNAVAILABLE', message)
  await control.pause('recovery', code)
  // Set after the pause, since beginning a pause clears the error.
  control.change({ error: `重新观察未完成：${code}。请继续人工处理后重试。` })
}

async function attempt(control: TaskControl, operationId: string, options: ResumeOptions): Promise<void> {
  checkMayResume(control.lease, operationId, options.source)
  const resumeAttemptId = control.dependencies.newId()
  // If the lease was at epoch 7, it is now at 8, and the check holds until a step makes it 9.
  // Plain changes, such as the resume phase or a pending approval, leave the epoch alone and don't
  // break it.
  const checkIsOurs = control.passAuthority({
    phase: 'resuming',
    resumeAttemptId,
    resumeSource: options.source,
    error: undefined,
  })
  try {
    await runStages(control, checkIsOurs, options)
    checkIsOurs()
  } catch (error) {
    // If the check fails, another step owns the lease, and pausing here would undo its work. The
    // caller gets the error either way.
    if (passes(checkIsOurs)) await giveBack(control, codeOr('RESUME_FAILED', messageOf(error)))
    throw error
  }
  control.resumeRevision++
  // The epoch stays as it was during the attempt, so what was observed under it is still valid for
  // the agent's first action.
  control.change({ phase: 'agent', userHold: false, resumePhase: undefined, reason: undefined, detail: undefined })
}

function checkMayResume(lease: BrowserControlLease, operationId: string, source: ResumeSource): void {
  if (lease.phase !== 'human' || lease.operationId !== operationId) throw staleControl()
  if (lease.approvalPending) throw new Error('APPROVAL_PENDING')
  // Only a pause that the agent asked for itself can be ended by it, and not once the user has put
  // a hold on it.
  if (source === 'agent_autonomous' && (lease.userHold || lease.reason !== 'agent_handoff')) {
    throw new Error('USER_RESUME_REQUIRED')
  }
}

async function runStages(control: TaskControl, checkIsOurs: () => void, options: ResumeOptions): Promise<void> {
  const { ready, observe, notify, dispatchTimeoutMs = 120_000, observationTimeoutMs = 15_000 } = options
  async function check(): Promise<void> {
    // The caller's check is awaited first, so that the lease is judged after that wait and not
    // before it.
    await options.check()
    checkIsOurs()
    if (control.lease.approvalPending) throw new Error('APPROVAL_PENDING')
  }
  async function stage<T>(resumePhase: BrowserControlLease['resumePhase'], step: () => Promise<T>): Promise<T> {
    await check()
    control.change({ resumePhase })
    const result = await (resumePhase === 'observing'
      ? withinLimit(observationTimeoutMs, 'OBSERVATION_TIMEOUT', step())
      : withinLimit(dispatchTimeoutMs, 'RESUME_DISPATCH_TIMEOUT', step()))
    await check()
    return result
  }
  // Without a ready step the stage still runs, for its checks.
  await stage('waiting_dispatch', async () => ready?.())
  const completeObservation = await stage('observing', observe)
  if (notify) await stage('notifying', notify)
  // This second look has its own time limit, and comes after the agent was told because it
  // completes the first one.
  await stage('observing', completeObservation)
}

async function giveBack(control: TaskControl, code: string): Promise<void> {
  await control.pauseQuietly(code === 'AUTH_REQUIRED' ? 'auth_required' : 'recovery', code)
  // An unconfirmed pause leaves the lease pausing with its own error, which is kept.
  if (control.lease.phase === 'human') control.change({ error: `网页恢复未完成：${code}` })
}
