import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import type { BridgeResult } from '../../../common/bridge/index.ts'
import { newId } from '../../../lib/pure/clock.ts'

/** A poller notes here, for the signal of each attempt, how many attempts in a row failed before it. */
export const retryCountRegistry = new WeakMap<AbortSignal, number>()

/** A refusal is an answer here. Only calling the request off rejects, even when its answer has come. */
export async function sendBusinessRequest(
  request: BusinessRequest,
  signal?: AbortSignal,
): Promise<{ requestId: string; result: BridgeResult<BusinessReply> }> {
  signal?.throwIfAborted()
  const requestId = newId()
  const context = {
    retryCount: (signal && retryCountRegistry.get(signal)) ?? 0,
    visible: !document.hidden,
    online: navigator.onLine,
  }
  const cancel = () => {
    // The caller has left: at worst the request runs to its end unheard.
    window.desktop.cancelBusinessRequest({ requestId, revision: request.revision }).catch(() => {})
  }
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    const result = await window.desktop.businessRequest({ ...request, requestId, context })
    signal?.throwIfAborted()
    return { requestId, result }
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}
