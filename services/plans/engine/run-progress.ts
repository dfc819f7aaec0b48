import type { RelayedOperation } from '../../relay/host-operations.ts'
import { secondMs } from '../../store/durations.ts'
import type { Reported } from '../hosts/host-reports.ts'
import type { Run } from '../records/run-store.ts'

/** All that is known of a run whose operation is stored. */
export interface Evidence {
  now: number
  operation: Pick<RelayedOperation, 'status' | 'result'>
  /** The run in its host's catalogue, and the version of that catalogue. */
  report?: Reported<'plan_runs'>
  version: number
  /** When the host last asked for work, and whether it still does. */
  claimedAt: number
  isOnline: boolean
  /** False just after the services have started or woken, when no host has had the time to say anything. */
  hasListened: boolean
}

const finalStates = ['success', 'partial', 'failed', 'cancelled', 'waiting_result']

/** A host builds its catalogue every 30 s and sends only what has changed, so after this long the old one is fresh. */
const catalogRoundMs = 35 * secondMs

const unconfirmed = { state: 'reconciling', reason: 'PLAN_EXECUTION_UNCONFIRMED' }
const givenUp = { ...unconfirmed, state: 'failed', isGivenUp: true } as const

export const hasEnded = (report?: Reported<'plan_runs'>) => finalStates.includes(report?.state ?? '')

/** What changes in an open run that was sent. */
export function progressOf(run: Run, evidence: Evidence): Partial<Run> {
  const { now, operation, report, version, claimedAt, isOnline, hasListened } = evidence
  if (report && hasEnded(report)) return endOf(run, report)
  if (operation.status === 'rejected') return rejectionOf(run, evidence)

  const { session_id } = { ...operation.result, ...(report?.session_id && report) }
  const doubt = run.doubt ?? (operation.status === 'uncertain' ? { at: now, version } : undefined)
  const known = { doubt, sessionId: typeof session_id === 'string' ? session_id : run.sessionId }
  const isLive = report?.state === 'running' || report?.state === 'waiting_input'
  const isMissing = doubt && !report && (version > doubt.version || claimedAt > doubt.at + catalogRoundMs)
  const isOverdue = hasListened && now > (run.overdueAt ?? now) && !(isOnline && isLive)
  if (isMissing || isOverdue) return { ...known, ...givenUp }
  if (run.cancelRequested) return known
  if (isLive) return { ...known, state: report.state, reason: undefined }
  if (doubt || report?.state === 'reconciling') return { ...known, ...unconfirmed }
  return { ...known, state: operation.status === 'applied' ? 'running' : 'dispatching' }
}

export function endOf(run: Run, { state, session_id, summary, artifacts }: Reported<'plan_runs'>): Partial<Run> {
  const known = { sessionId: session_id ?? run.sessionId, isGivenUp: undefined }
  if (run.isCorrected) return known
  const reason = state === 'cancelled' ? 'PLAN_CANCELLED' : undefined
  const result = { status: state, summary, detail: '', artifacts }
  return { ...known, state, reason, result, resultRevision: run.resultRevision + 1 }
}

/** A rejected operation has certainly not run. */
function rejectionOf(run: Run, { now, operation }: Evidence): Partial<Run> {
  if (run.cancelRequested) return { state: 'cancelled', reason: 'PLAN_CANCELLED' }
  const isLate = now > run.deadline || operation.result.code === 'PLAN_INVALID_AUTHORIZATION'
  return isLate
    ? { state: 'expired', reason: 'PLAN_TRIGGER_EXPIRED' }
    : { state: 'failed', reason: 'PLAN_TARGET_UNAVAILABLE' }
}
