import type { BridgeResult } from '../../common/bridge/index.ts'
import { asErrorCode } from '../../common/errors/index.ts'
import { valueOrThrow } from './requests/request-error.ts'

/**
 * The desktop words its own refusals. A call that doesn't arrive has no words, so it becomes a refusal with the
 * caller's, and views have one kind of failure to handle.
 */
export async function askDesktop<Value>(
  call: () => Promise<BridgeResult<Value>>,
  messageIfUnanswered = '桌面服务未响应，请重试。',
): Promise<BridgeResult<Value>> {
  try {
    return await call()
  } catch {
    return { ok: false, code: asErrorCode('BRIDGE_UNANSWERED'), message: messageIfUnanswered }
  }
}

/** For work of several steps, where any refusal ends them all. */
export async function askDesktopOrThrow<Value>(
  call: () => Promise<BridgeResult<Value>>,
  messageIfUnanswered?: string,
): Promise<Value> {
  return valueOrThrow(await askDesktop(call, messageIfUnanswered))
}
