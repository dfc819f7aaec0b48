import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isServiceId } from '../../../common/sharing/index.ts'
import { uuidOf } from '../../../lib/sha256.ts'
import { type ShareCall, shareKey } from '../share-call.ts'

/** Needs no record: the share may have been sent from another computer. */
export async function revokeDelivery(deliveryId: unknown, call: ShareCall): Promise<{ revoked: true }> {
  if (!isServiceId('delivery', deliveryId)) throw invalidInput('分享标识无效。')
  // The key follows from the delivery, so that a repeat is the same operation.
  const id = uuidOf(`revoke:${deliveryId}`)
  const { delivery_id, status } = await call.post(`shares/${deliveryId}/revoke`, shareKey(id))
  if (delivery_id !== deliveryId || status !== 'revoked') {
    throw new DesktopError('SHARE_REVOKE_UNCONFIRMED', '撤销结果未确认，请重试核对。')
  }
  return { revoked: true }
}
