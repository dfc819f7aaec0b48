/*
 * Folds what a connection reports into a session's receipt. `reduceExecutionReceipt` hands each
 * event to a helper that either returns the receipt it was given or builds a new one through
 * `revised`, so identity alone tells a caller whether there is something to save. Events may come
 * late, twice or out of order, which is why the helpers compare turn and request ids before they
 * accept one. The version that `revised` raises lets a reader of the history notice that the
 * receipt changed meanwhile.
 */
import type { FinalStatus } from '../../../common/conversation/index.ts'
import type { CancelRequest, ExecutionReceipt } from '../../../common/workbench/index.ts'
import { unreachable } from '../../../lib/pure/records.ts'

/** What a connection tells of its execution. Times are milliseconds since the epoch. */
export type ExecutionEvent =
  /** Without a turn id while the start is on its way. */
  | { kind: 'started'; turnId?: string; requestId?: string }
  | { kind: 'terminal'; turnId: string; status: FinalStatus; endedAt?: number }
  | { kind: 'start-failed'; requestId?: string; endedAt?: number }
  | { kind: 'disconnected' }

type EventOf<Kind> = Extract<ExecutionEvent, { kind: Kind }>

/** Stands for a session that has no receipt yet. */
export const blankReceipt: ExecutionReceipt = Object.freeze({ freshness: 'confirmed', version: 0 })

/**
 * A key that is present but undefined clears the field, while a missing key keeps it. `afterStart`
 * depends on this to drop the old turn. The version is written last, so `changes` can't set it.
 */
export function revised(receipt: ExecutionReceipt, changes: Partial<ExecutionReceipt>): ExecutionReceipt {
  return { ...receipt, ...changes, version: receipt.version + 1 }
}

/** Returns the same record when the event changes nothing, so that nothing needs saving. */
export function reduceExecutionReceipt(stored: ExecutionReceipt | undefined, event: ExecutionEvent): ExecutionReceipt {
  const receipt = stored ?? blankReceipt
  switch (event.kind) {
    case 'started':
      return isOutdatedStart(receipt, event) ? receipt : afterStart(receipt, event)
    case 'terminal':
      return afterEnd(receipt, event)
    case 'start-failed':
      return afterFailedStart(receipt, event)
    case 'disconnected':
      return revised(receipt, { freshness: 'stale', cancelRequest: noLongerPending(receipt.cancelRequest) })
    default:
      return unreachable(event)
  }
}

export function noLongerPending(request: CancelRequest | undefined): CancelRequest | undefined {
  return request?.status === 'pending' ? { ...request, status: 'uncertain' } : request
}

function isOutdatedStart(receipt: ExecutionReceipt, { turnId, requestId }: EventOf<'started'>): boolean {
  if (!turnId) return false
  if (requestId && receipt.requestId && requestId !== receipt.requestId) return true
  // With t2 running and t1 as the last outcome, a late start of t1 is outdated, while one of an
  // unknown t3 is let through.
  if (receipt.turnId !== turnId) return receipt.lastOutcome?.turnId === turnId
  const isSameRequest = (requestId ?? receipt.requestId) === receipt.requestId
  // After a disconnect the freshness is stale, so the same start counts again and restores
  // `confirmed`.
  return isSameRequest && receipt.phase === 'running' && receipt.freshness === 'confirmed'
}

function afterStart(receipt: ExecutionReceipt, { turnId, requestId }: EventOf<'started'>): ExecutionReceipt {
  const { cancelRequest: cancel, lastOutcome } = receipt
  // Without a turn it has only begun, so what was stopped or failed was an earlier start, perhaps of the same message.
  const cancelsThis = turnId && (cancel?.turnId === turnId || (requestId && cancel?.requestId === requestId))
  // A stop asked for while the start was on its way has only a request id. It takes over the turn
  // id here, since `afterEnd` matches stops by turn alone.
  return revised(receipt, {
    turnId,
    requestId: requestId ?? (receipt.turnId === turnId ? receipt.requestId : undefined),
    phase: turnId ? 'running' : 'starting',
    freshness: 'confirmed',
    empty: false,
    lastOutcome: lastOutcome?.turnId ? lastOutcome : undefined,
    cancelRequest: cancel && cancelsThis ? { ...cancel, turnId: cancel.turnId ?? turnId } : undefined,
  })
}

function afterEnd(receipt: ExecutionReceipt, { turnId, status, endedAt }: EventOf<'terminal'>): ExecutionReceipt {
  // While a start waits for its turn, an end can only be that of an earlier one. A blank receipt
  // has no phase and accepts the end.
  const isOfAnotherTurn = receipt.turnId ? receipt.turnId !== turnId : receipt.phase === 'starting'
  if (isOfAnotherTurn) return receipt
  const cancelRequest = receipt.cancelRequest?.turnId === turnId ? receipt.cancelRequest : undefined
  // If the end comes before the confirmation, the kind stays `interrupted` until
  // `applyCancelResult` makes it `cancelled`.
  const kind = status === 'interrupted' && cancelRequest?.status === 'confirmed' ? 'cancelled' : status
  const { lastOutcome, freshness } = receipt
  if (lastOutcome?.turnId === turnId && lastOutcome.kind === kind && freshness === 'confirmed') return receipt
  return revised(receipt, {
    turnId,
    phase: kind,
    freshness: 'confirmed',
    empty: false,
    lastOutcome: { kind, turnId, endedAt },
    cancelRequest,
  })
}

function afterFailedStart(receipt: ExecutionReceipt, { requestId, endedAt }: EventOf<'start-failed'>) {
  if (receipt.turnId || receipt.requestId !== requestId) return receipt
  return revised(receipt, { phase: 'failed', freshness: 'confirmed', lastOutcome: { kind: 'failed', endedAt } })
}
