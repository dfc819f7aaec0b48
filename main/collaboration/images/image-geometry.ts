/*
 * Finds a picture's width and height from its first bytes, without decoding it. The three formats
 * are tried in turn, and each reader returns undefined when the signature isn't its own. JPEG and
 * WebP are walked segment by segment until one holds the size. Reading past the end throws, and
 * that too comes out as undefined.
 */
import type { ImageGeometry } from '../../../common/collaboration/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'

/**
 * Bounds the walk through segments, so a picture with a great deal of metadata before its size
 * gives none.
 */
const searchedBytes = 256 * KiB
const longestSide = 100_000

/** The size that a PNG, JPEG or WebP declares in its header. A message keeps that much room while its picture loads. */
export function readImageGeometry(bytes: Uint8Array): ImageGeometry | undefined {
  // A view of the same memory, not a copy; the offset matters when the bytes are part of a larger
  // buffer.
  const image = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  try {
    const size = pngSize(image) ?? jpegSize(image) ?? webpSize(image)
    // A side of 0 or above the limit makes the whole size unknown.
    return size && [size.width, size.height].every(side => isIntegerBetween(side, 1, longestSide)) ? size : undefined
  } catch {
    // The header is cut short.
    return undefined
  }
}

const tagAt = (image: Buffer, offset: number) => image.toString('latin1', offset, offset + 4)

function pngSize(image: Buffer): ImageGeometry | undefined {
  // IHDR has to be the first chunk: 8 bytes of signature and 4 of length put its name at 12 and
  // the width at 16.
  if (tagAt(image, 0) !== '\x89PNG' || tagAt(image, 12) !== 'IHDR') return undefined
  return { width: image.readUInt32BE(16), height: image.readUInt32BE(20) }
}

function jpegSize(image: Buffer): ImageGeometry | undefined {
  if (image.readUInt16BE(0) !== 0xffd8) return undefined
  let offset = 2
  while (offset + 9 < image.length && offset < searchedBytes && image[offset] === 0xff) {
    // A marker may be preceded by any number of 0xff fill bytes.
    while (image[offset] === 0xff) offset++
    const marker = image.readUInt8(offset++)
    // The scan data or the end of the image has come before any frame header.
    if (marker === 0xda || marker === 0xd9) return undefined
    const hasNoLength = marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)
    if (hasNoLength) continue
    const length = image.readUInt16BE(offset)
    // The length counts its own two bytes, so less than 2 is invalid.
    if (length < 2 || offset + length > image.length) return undefined
    // The three exceptions lie within the range of frame markers but hold tables or are reserved.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    // After the length come one byte of precision, then the height, then the width.
    if (isFrame) return { width: image.readUInt16BE(offset + 5), height: image.readUInt16BE(offset + 3) }
    offset += length
  }
  return undefined
}

function webpSize(image: Buffer): ImageGeometry | undefined {
  if (tagAt(image, 0) !== 'RIFF' || tagAt(image, 8) !== 'WEBP') return undefined
  let offset = 12
  while (offset + 8 <= image.length && offset < searchedBytes) {
    const length = image.readUInt32LE(offset + 4)
    const payload = image.subarray(offset + 8, offset + 8 + length)
    if (payload.length < length) return undefined
    const size = webpChunkSize(tagAt(image, offset), payload)
    if (size) return size
    // Chunks are padded to an even length: one of 5 bytes takes 8 + 5 + 1 = 14.
    offset += 8 + length + (length % 2)
  }
  return undefined
}

function webpChunkSize(tag: string, payload: Buffer): ImageGeometry | undefined {
  const low14Bits = 0x3fff
  if (tag === 'VP8X' && payload.length >= 10) {
    // Both sides are stored less one, in three bytes each: 300 stands for 301.
    return { width: payload.readUIntLE(4, 3) + 1, height: payload.readUIntLE(7, 3) + 1 }
  }
  if (tag === 'VP8L' && payload.length >= 5 && payload[0] === 0x2f) {
    // Two fields of 14 bits, each less one. For 301 × 7 the value is 6 × 16384 + 300 = 98604,
    // which splits into 300 and 6 again.
    const bits = payload.readUInt32LE(1)
    return { width: (bits & low14Bits) + 1, height: ((bits >>> 14) & low14Bits) + 1 }
  }
  if (tag === 'VP8 ' && payload.length >= 10 && payload.readUIntBE(3, 3) === 0x9d012a) {
    // The upper two bits of each field hold a scaling hint and are masked off. Here the sides are
    // stored as they are, without the one taken off.
    return { width: payload.readUInt16LE(6) & low14Bits, height: payload.readUInt16LE(8) & low14Bits }
  }
  return undefined
}
