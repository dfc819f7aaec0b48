import { type FinalStatus, isFinalStatus } from '../../../common/conversation/index.ts'
import type { ExecutionReceipt } from '../../../common/workbench/index.ts'
import { isOwnEnd } from './cancel-requests.ts'
import { blankReceipt, noLongerPending, reduceExecutionReceipt, revised } from './execution-events.ts'

export interface LatestTurn {
  id?: string
  status?: string
  /** Seconds since the epoch. */
  completedAt?: number | null
}

/** Brings a receipt in line with the runtime's latest turn. `knownVersion` is the receipt's when that was asked for. */
export function reconcileExecutionReceipt(
  stored: ExecutionReceipt | undefined,
  knownVersion: number,
  turn: LatestTurn | undefined,
  isHistoryEmpty: boolean,
): ExecutionReceipt {
  const receipt = stored ?? blankReceipt
  if (receipt.version !== knownVersion || isAheadOfHistory(receipt)) return receipt
  if (!turn) {
    const isIdle = isHistoryEmpty && !receipt.lastOutcome && !receipt.cancelRequest
    return isIdle ? revised(receipt, { phase: 'idle', freshness: 'confirmed', empty: true }) : receipt
  }
  const { id: turnId, status, completedAt } = turn
  if (!turnId) return receipt
  if (isFinalStatus(status)) {
    return withEndedTurn(receipt, turnId, status, completedAt ? completedAt * 1000 : undefined)
  }
  const phase = status === 'inProgress' ? 'running' : 'unknown'
  return revised(receipt, { turnId, phase, freshness: 'stale', empty: false })
}

/** Its execution never got a turn, so the latest turn is an earlier one. */
function isAheadOfHistory({ requestId, turnId, phase }: ExecutionReceipt): boolean {
  return Boolean(requestId) && !turnId && (phase === 'starting' || phase === 'failed' || phase === 'cancelled')
}

function withEndedTurn(
  receipt: ExecutionReceipt,
  turnId: string,
  status: FinalStatus,
  endedAt?: number,
): ExecutionReceipt {
  const read: ExecutionReceipt = { ...receipt, turnId, phase: status, freshness: 'confirmed', empty: false }
  const ended = reduceExecutionReceipt(read, { kind: 'terminal', turnId, status, endedAt })
  // The runtime calls a turn that the user stopped interrupted, and only the outcome knows better.
  const next = { ...ended, phase: ended.lastOutcome?.kind }
  if (next.cancelRequest?.status !== 'pending') return next
  const freshness = isOwnEnd(next.phase) ? 'confirmed' : 'uncertain'
  return { ...next, freshness, cancelRequest: noLongerPending(next.cancelRequest) }
}
