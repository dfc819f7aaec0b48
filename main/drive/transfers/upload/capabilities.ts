/*
 * Reads what the service says it can do with uploads, and derives the part size for a file from
 * that. An answer that fails the schema stops the upload with a protocol error, so choosePartSize
 * can rely on positive sizes in order: minimum, preferred, maximum.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../../common/errors/index.ts'
import { integerFrom } from '../../../../lib/pure/integer-from.ts'
import { isIntegerBetween } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import type { DriveSession } from '../drive-session.ts'

const positive = integerFrom(1)

const capabilitiesSchema = v.object({
  protocol_version: v.literal(2),
  renewable: v.literal(true),
  zero_byte_files: v.literal(true),
  prepare_page_size: positive,
  multipart: v.pipe(
    v.object({
      max_parts: positive,
      min_part_size: positive,
      preferred_part_size: positive,
      max_part_size: positive,
      max_object_bytes: positive,
    }),
    v.check(sizes => sizes.min_part_size <= sizes.preferred_part_size),
    v.check(sizes => sizes.preferred_part_size <= sizes.max_part_size),
  ),
})

export type DriveTransferCapabilities = v.InferOutput<typeof capabilitiesSchema>

/** Smaller files go in one request. */
export const multipartFromBytes = 8 * MiB

export const protocolRequired = (message: string) => new DesktopError('CLOUD_PROTOCOL_REQUIRED', message)

export async function readCapabilities(session: DriveSession): Promise<DriveTransferCapabilities> {
  const answer = await session.get('/v1/drive/transfers/capabilities').catch(() => {
    // If this throws, its error takes precedence over the one about the protocol.
    session.check()
    throw protocolRequired('当前服务尚未支持批量上传，请升级服务或恢复连接后继续。')
  })
  const checked = v.safeParse(capabilitiesSchema, answer)
  if (!checked.success) throw protocolRequired('服务端上传协议不兼容，请更新后继续。')
  return checked.output
}

/** Fails for a file that the storage can't take. */
export function choosePartSize(sizeBytes: number, { multipart }: Pick<DriveTransferCapabilities, 'multipart'>): number {
  // Rounded up to whole MiB, so the parts never exceed `max_parts`: 25 MiB in at most 2 parts is
  // 12.5, hence 13 MiB. An empty file gives 0 here and gets the preferred size.
  const smallestThatFits = Math.ceil(sizeBytes / multipart.max_parts / MiB) * MiB
  const partSize = Math.max(multipart.preferred_part_size, multipart.min_part_size, smallestThatFits)
  // Too large in itself, or only divisible into parts beyond the maximum.
  if (!isIntegerBetween(sizeBytes, 0, multipart.max_object_bytes) || partSize > multipart.max_part_size) {
    throw new DesktopError('CLOUD_OBJECT_LIMIT', '单文件超过存储服务支持的技术规格。')
  }
  return partSize
}
