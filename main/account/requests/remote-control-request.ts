/*
 * Sends a host's JSON call to the relay and returns the record that it answers with. The path is
 * tested first, so a bad one fails before a session is asked for. A refusal becomes an error with
 * the status in its code, such as REMOTE_DEVICE_409.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { fieldsOf, isRecord } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { pattern } from '../allow-list/path-patterns.ts'
import type { AccountClient } from '../session/account-client.ts'

const timeoutMs = 6000
const answerLimitBytes = 16 * MiB

/**
 * These paths are relative: the prefix of the relay is added on sending, after the test.
 */
const hostPaths = pattern(
  '/hosts/register',
  '/hosts/{uuid36}/(claim|catalog|commands/{word}|tasks/{uuid36})',
  '/hosts/{uuid36}/workspace/(catalog|content|operations/{word})',
)

/** One call of this computer, as a host for the user's phone, to the relay. */
export async function remoteControlRequest(
  account: AccountClient,
  path: string,
  body: object,
  headers: Record<string, string> = {},
): Promise<Record<string, unknown>> {
  if (!hostPaths.test(path)) throw invalidInput('无效设备请求。')
  const fence = account.fence('账号已变更。')
  await account.requireSession({ allowCached: true })
  const call = { json: body, headers, timeoutMs, isFrequent: true }
  return account.send(fence, `/api/mobile-control/v1${path}`, call, async answer => {
    // The body is read before the status is judged, because a refusal may bring its own `detail`
    // for the user.
    const value = await answer.findJson(answerLimitBytes)
    if (!answer.ok) {
      const { detail } = fieldsOf(value)
      throw new DesktopError(
        `REMOTE_DEVICE_${answer.status}`,
        typeof detail === 'string' ? detail : '设备连接暂不可用。',
      )
    }
    if (!isRecord(value)) throw new DesktopError('INVALID_SERVICE', '设备连接返回无效。')
    return value
  })
}
