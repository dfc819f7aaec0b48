import { isRecovering, type RecoveryRecord } from '../../../common/conversation/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'

/** The wait before each attempt. There are as many attempts as waits. */
const backOffMs = [2000, 4000, 8000, 16_000, 30_000]
const recoveryLimitMs = 180_000
/** A turn that breaks again this soon goes on with its old count, so that a flapping link comes to an end. */
const relapseMs = 30_000

export const outOfTime = '恢复时间已用完'

export type RecoveryRequest = Pick<RecoveryRecord, 'threadId' | 'turnId' | 'manual' | 'resumeExecution' | 'queuePause'>

export type AttemptResult =
  { confirmed: true } | { confirmed: false; reason?: string; permanent?: boolean; retryAfterMs?: number }

export function hasGivenUp(record: RecoveryRecord | undefined): boolean {
  return record?.phase === 'failed' || record?.phase === 'cancelled'
}

/**
 * Only the user takes up a turn that was given up. That says nothing about later turns, which begin only once it has
 * ended, and whose broken streams would otherwise stay parked for good.
 */
export function mayBegin(previous: RecoveryRecord | undefined, { manual, turnId }: RecoveryRequest): boolean {
  if (isRecovering(previous)) return false
  if (manual || !hasGivenUp(previous)) return true
  return turnId !== null && turnId !== previous?.turnId
}

export function nextRecord(
  previous: RecoveryRecord | undefined,
  request: RecoveryRequest,
  now: number,
  newId: () => string,
): RecoveryRecord {
  const { id, attempt, startedAt, deadline } =
    previous && isRelapse(previous, request, now)
      ? previous
      : { id: newId(), attempt: 0, startedAt: now, deadline: now + recoveryLimitMs }
  return {
    id,
    generation: (previous?.generation ?? 0) + 1,
    phase: 'waiting',
    attempt,
    startedAt,
    deadline,
    modelRequests: previous?.modelRequests,
    // What a later turn has asked of the model is still wanted.
    cancelPending: request.manual && previous?.cancelPending,
    ...request,
  }
}

function isRelapse({ phase, confirmedAt = 0, turnId }: RecoveryRecord, request: RecoveryRequest, now: number): boolean {
  return !request.manual && phase === 'recovered' && now - confirmedAt < relapseMs && turnId === request.turnId
}

export function backOffOf({ attempt }: RecoveryRecord): number {
  return backOffMs[attempt] ?? 0
}

/** Returns why there is no further attempt after that wait, or nothing when there is one. */
export function reasonToGiveUp({ attempt, deadline }: RecoveryRecord, nextAt: number): string | undefined {
  if (attempt >= backOffMs.length) return '重连次数已用完'
  return nextAt >= deadline ? outOfTime : undefined
}

export function isSoundRecord({ attempt, generation, startedAt, deadline }: RecoveryRecord): boolean {
  const hasCounts = isIntegerBetween(attempt, 0) && isIntegerBetween(generation, 0)
  return hasCounts && Number.isFinite(startedAt) && Number.isFinite(deadline) && deadline - startedAt <= recoveryLimitMs
}

/** Returns why the turn in that state of `turn/recover` doesn't count as recovered, or nothing when it does. */
export function verdictOnTurn({ state, reason }: { state: string; reason?: string }): AttemptResult | undefined {
  if (['running', 'completed', 'stopped', 'ready'].includes(state)) return undefined
  if (!['blocked', 'unavailable', 'superseded', 'recoverable'].includes(state)) {
    return { confirmed: false, reason: '原任务状态仍待确认' }
  }
  const hasOpenEffect = reason === 'TOOL_RESULT_OR_APPROVAL_UNCONFIRMED'
  return {
    confirmed: false,
    permanent: state !== 'unavailable',
    reason: hasOpenEffect ? '有操作结果或审批尚未确认，已保留执行记录。' : '原任务尚不能安全接续',
  }
}
