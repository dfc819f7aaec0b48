import type { BusinessReply } from '../../common/account/index.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { fieldsOf, matches } from '../../lib/pure/records.ts'
import { isSuccessStatus, parseJsonBytes } from '../account/index.ts'

/**
 * The JSON of a successful reply of the drive service. A refusal is thrown with the service's code and message and its
 * `detail` as details; `describe` words one that came without a message.
 */
export function readDriveReply({ status, bytes }: BusinessReply, describe: (code: string) => string): unknown {
  const body = parseJsonBytes(bytes)
  if (body === undefined) throw new DesktopError('CLOUD_UNAVAILABLE', '云盘响应无效。')
  if (isSuccessStatus(status)) return body
  const detail = fieldsOf(fieldsOf(body).detail)
  const code = matches(detail.code, /\S/) ? detail.code : 'CLOUD_UNAVAILABLE'
  throw new DesktopError(code, matches(detail.message, /\S/) ? detail.message : describe(code), detail)
}
