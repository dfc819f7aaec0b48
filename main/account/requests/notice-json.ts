import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { parseJsonBytes, type ServiceAnswer } from '../http/service-answer.ts'

/** It looks at neither the status nor the content type: the caller has decided on those. */
export async function readNoticeJson(answer: ServiceAnswer, limitBytes = 4 * MiB): Promise<unknown> {
  const bytes = await answer.bytes({ limitBytes, tooLarge: ['NOTICE_LIMIT', '公告响应超过当前限制。'] })
  if (bytes.length === 0) throw new DesktopError('NOTICE_UNAVAILABLE', '公告服务返回了空响应。')
  const value = parseJsonBytes(bytes)
  if (value === undefined) throw new DesktopError('NOTICE_CONTRACT', '公告服务返回了无法识别的响应。')
  return value
}
