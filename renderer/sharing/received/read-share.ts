/*
 * Reads a received share and its images from the service, and turns a failure into a sentence with
 * a hint whether to retry. pathOf builds the address for a share or a record nested in it, and
 * both readers append to that. They throw when something goes wrong; shareReadFailure is for their
 * callers to apply to what they catch.
 */
import {
  isNestedPath,
  isServiceId,
  parseReceivedShareContent,
  type ReceivedFile,
  type ReceivedShareContent,
} from '../../../common/sharing/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { DesktopRequestClient, dataUrlOf, refusalCode, refusalStatus } from '../../base/index.ts'

/** A share, or a record inside one. */
export interface SharePlace {
  deliveryId: string
  nestedPath?: string
}

export interface ShareReadFailure {
  message: string
  retry: boolean
}

export const shareRevoked: ShareReadFailure = { message: '分享已撤销', retry: false }
export const shareExpired: ShareReadFailure = { message: '分享已过期', retry: false }

const timeout = 20_000
const maxImageBytes = 8 * MiB

function pathOf({ deliveryId, nestedPath }: SharePlace): string {
  return `/v1/collaboration/shares/${deliveryId}${nestedPath === undefined ? '' : `/nested/${nestedPath}`}`
}

export async function readShareContent(place: SharePlace, signal: AbortSignal): Promise<ReceivedShareContent> {
  const received = await DesktopRequestClient.get(`${pathOf(place)}/content`, { signal, timeout })
  return parseReceivedShareContent(received, place.deliveryId)
}

/** Returns a data URL. */
export async function readShareImage(place: SharePlace, file: ReceivedFile, signal: AbortSignal): Promise<string> {
  const { artifact_id, mime_type, size_bytes } = file
  // The ids go into the path as they are, so they are checked before it is built: '../content' as
  // an artifact id is refused without a request.
  const isNamedWell = isServiceId('delivery', place.deliveryId) && isServiceId('artifact', artifact_id)
  if (!isNamedWell || !/^image\/(png|jpeg|gif|webp)$/.test(mime_type)) throw new Error('分享图片引用无效')
  if (place.nestedPath !== undefined && !isNestedPath(place.nestedPath)) throw new Error('内嵌记录引用无效')
  const path = `${pathOf(place)}/images/${artifact_id}`
  const image = await DesktopRequestClient.get(path, { responseType: 'blob', signal, timeout })
  // The answer must match its record exactly: 3 bytes against a recorded 2 fail. An image of just
  // 8 MiB still passes.
  if (image.size !== size_bytes || image.size > maxImageBytes || image.type !== mime_type) {
    throw new Error('分享图片校验失败')
  }
  return dataUrlOf(image)
}

export function shareReadFailure(error: unknown): ShareReadFailure {
  const status = refusalStatus(error)
  // An error without a code gives the string 'undefined', which matches neither test below.
  const code = refusalCode(error) ?? String(fieldsOf(error).code)
  // The code goes before the status, since a 410 may mean revoked or expired and the status alone
  // would give the vaguer sentence.
  if (code.includes('REVOKED')) return shareRevoked
  if (code.includes('EXPIRED')) return shareExpired
  if (status === 403 || status === 404 || status === 410) return { message: '分享已失效或无权查看', retry: false }
  // Whatever is left, such as a 503 or a failed check, counts as passing and may be retried.
  return { message: failureText(error, '暂时无法读取分享'), retry: true }
}
