import type { BusinessReply } from '../../../common/account/index.ts'
import { leaseDurationMs } from '../../../common/collaboration/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { parseJsonBytes } from '../../account/index.ts'

const hex = '[0-9a-f]{32}'
const protectedMedia = [
  `direct-file-grants/direct_grant_${hex}`,
  `research-messages/message_${hex}/object-refs/(\\d|1[0-5])`,
  `conversation-features/(direct/direct_thread_|group/group_)${hex}/messages/(direct_)?message_${hex}/composition/([1-5]?\\d|60)`,
]
const protectedPath = new RegExp(`^/api/v1/collaboration/(${protectedMedia.join('|')})/(content|preview)$`)

/** The service's word that the reader may see a picture for a little while. */
export interface MediaLease {
  version: string
  expires: number
}

/** Only these paths have leases. */
export function isProtectedMediaPath(path: string): boolean {
  return protectedPath.test(path)
}

/** A lease counts from the moment that it was asked for. */
export function leaseOfReply(path: string, reply: BusinessReply, askedAt: number): MediaLease | undefined {
  const { items } = fieldsOf(parseJsonBytes(reply.bytes))
  const item = fieldsOf(Array.isArray(items) && items[0])
  const { content_version: version } = item
  const isGranted = reply.status === 200 && item.path === path && item.allowed === true
  if (!isGranted || !matches(version, /^[0-9a-f]{64}$/)) return undefined
  return { version, expires: askedAt + leaseDurationMs(item.lease_seconds) }
}
