/*
 * Turns a service reply into an image that may be cached, and converts such images to and from the
 * single buffer that is stored on disk. Only a reply with status 200 and a listed image type gets
 * through.
 */
import * as v from 'valibot'
import type { BusinessReply } from '../../../common/account/index.ts'
import { bareMediaType, messageImageTypes } from '../../../common/collaboration/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'

export const imageTypeSchema = v.picklist(messageImageTypes)

const headerSchema = v.object({ path: v.string(), contentType: imageTypeSchema })
const lengthBytes = 4

/**
 * Includes the length field, because it is compared with the offset at which the image starts: 4 +
 * 8192 = 8196.
 */
export const largestHeaderBytes = lengthBytes + 8 * KiB

export interface CachedImage extends v.InferOutput<typeof headerSchema> {
  bytes: Uint8Array
}

export function imageOfReply(path: string, { status, contentType, bytes }: BusinessReply): CachedImage {
  const type = bareMediaType(contentType)
  if (status !== 200 || !v.is(imageTypeSchema, type)) throw new DesktopError('IMAGE_UNAVAILABLE', '图片暂不可用。')
  return { path, contentType: type, bytes }
}

/** The length of a JSON header, the header, and the image's bytes. */
export function packImage({ path, contentType, bytes }: CachedImage): Buffer {
  const header = Buffer.from(JSON.stringify({ path, contentType }))
  const length = Buffer.alloc(lengthBytes)
  length.writeUInt32BE(header.length)
  return Buffer.concat([length, header, bytes])
}

export function unpackImage(packed: Buffer): CachedImage {
  // A header of 60 bytes puts the image at offset 64. The limit is checked before the header is
  // parsed.
  const imageStart = lengthBytes + packed.readUInt32BE()
  if (imageStart > largestHeaderBytes) throw new Error('Invalid image header')
  const header = v.parse(headerSchema, JSON.parse(packed.toString('utf8', lengthBytes, imageStart)))
  // Copies the bytes, so the image doesn't hold on to the whole packed buffer.
  return { ...header, bytes: new Uint8Array(packed.subarray(imageStart)) }
}
