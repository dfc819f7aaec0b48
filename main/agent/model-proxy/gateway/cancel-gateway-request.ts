import { setTimeout as sleep } from 'node:timers/promises'
import type { GatewayCancelTarget } from '../../../../common/conversation/index.ts'
import { fieldsOf, matches } from '../../../../lib/pure/records.ts'
import { discardBody, readResponseBody } from '../http-bodies.ts'
import { callGateway, type GatewayAccess, isRequestId, receiptLimitBytes } from './gateway-protocol.ts'

const attempts = 20
const pauseMs = 250

/** Whether the gateway confirms that the request has stopped. An id that had to be looked up is put into the target. */
export async function cancelGatewayRequest(
  gateway: GatewayAccess,
  target: GatewayCancelTarget,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    if (!target.id) {
      const receipt = await lookUp(gateway, target.idempotencyKey, signal)
      // A request that never arrived can't be running. Left in doubt, it would block its session for good.
      if (receipt.isUnknown) return true
      if (!isRequestId(receipt.request_id)) return false
      target.id = receipt.request_id
      if (receipt.stop_confirmed === true) return true
    }
    return isRequestId(target.id) && (await cancelUntilStopped(gateway, target.id, signal))
  } catch {
    // Unconfirmed is all that the caller can act on: the request stays on record and is cancelled again later.
    return false
  }
}

async function lookUp(
  gateway: GatewayAccess,
  key: string | undefined,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  if (!matches(key, /^recovery:[a-f0-9]{64}$/)) return {}
  const path = `/requests/lookup?idempotency_key=${encodeURIComponent(key)}`
  const answer = await callGateway(gateway, path, { method: 'GET', signal })
  return { ...(await readGatewayReceipt(answer)), isUnknown: answer.status === 404 }
}

async function cancelUntilStopped(gateway: GatewayAccess, id: string, signal: AbortSignal): Promise<boolean> {
  for (let attempt = 0; attempt < attempts && !signal.aborted; attempt++) {
    const answer = await callGateway(gateway, `/requests/${id}/cancel`, { method: 'POST', signal })
    const receipt = await readGatewayReceipt(answer)
    if (receipt.request_id !== id) return false
    if (receipt.stop_confirmed === true) return true
    if (receipt.status !== 'running') return false
    await sleep(pauseMs, undefined, { signal })
  }
  return false
}

/** A refusal has no fields. */
async function readGatewayReceipt(answer: Response): Promise<Record<string, unknown>> {
  if (!answer.ok) {
    await discardBody(answer)
    return {}
  }
  const body = await readResponseBody(answer, receiptLimitBytes, new Error('MODEL_RECEIPT_TOO_LARGE'))
  return fieldsOf(JSON.parse(body.toString()))
}
