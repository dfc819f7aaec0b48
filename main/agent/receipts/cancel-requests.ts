import type { CancelRequest, ExecutionReceipt, OutcomeKind } from '../../../common/workbench/index.ts'
import { blankReceipt, revised } from './execution-events.ts'

export interface CancelResult {
  confirmed: boolean
  /** The connection's, after the stop. */
  status?: string
  endedAt?: number
}

/** Written down before the connection is asked to stop. */
export function recordCancelRequest(
  stored: ExecutionReceipt | undefined,
  request: Omit<CancelRequest, 'status'>,
): ExecutionReceipt {
  const receipt = stored ?? blankReceipt
  return revised(receipt, {
    turnId: request.turnId ?? receipt.turnId,
    requestId: request.requestId ?? receipt.requestId,
    cancelRequest: { ...request, status: 'pending' },
  })
}

/** Returns the same record when the session has moved on to another execution or another stop. */
export function applyCancelResult(
  stored: ExecutionReceipt | undefined,
  id: string,
  result: CancelResult,
): ExecutionReceipt {
  const receipt = stored ?? blankReceipt
  const request = receipt.cancelRequest
  if (request?.id !== id || !namesExecutionOf(request, receipt)) return receipt
  const kind = outcomeOf(request, receipt, result)
  const endedAt = result.endedAt ?? receipt.lastOutcome?.endedAt
  return revised(receipt, {
    freshness: kind ? 'confirmed' : 'uncertain',
    cancelRequest: { ...request, status: result.confirmed ? 'confirmed' : 'uncertain' },
    ...(kind && { phase: kind, lastOutcome: { kind, turnId: request.turnId, endedAt } }),
  })
}

function namesExecutionOf({ turnId, requestId }: CancelRequest, receipt: ExecutionReceipt): boolean {
  return (!turnId || turnId === receipt.turnId) && (!requestId || requestId === receipt.requestId)
}

/** A turn that came to its own end before the stop took hold wasn't cancelled. */
function outcomeOf(
  { turnId }: CancelRequest,
  { lastOutcome }: ExecutionReceipt,
  { status, confirmed }: CancelResult,
): OutcomeKind | undefined {
  const recorded = lastOutcome?.turnId === turnId ? lastOutcome?.kind : undefined
  if (isOwnEnd(recorded)) return recorded
  if (isOwnEnd(status)) return status
  return confirmed ? 'cancelled' : undefined
}

export function isOwnEnd(status: string | undefined): status is 'completed' | 'failed' {
  return status === 'completed' || status === 'failed'
}
