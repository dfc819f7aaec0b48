import { createReadStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import { MiB } from '../../../lib/pure/sizes.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { dataUrlOf, isEndlessSvg } from '../../files/index.ts'
import type { CachedDriveFile } from './cache-entry.ts'

const sniffedBytes = 4096
const largestDataUrlBytes = 20 * MiB

/** The start of the file as text, or nothing for binary content. */
export async function readText({ path }: CachedDriveFile, mostCharacters: number): Promise<string | undefined> {
  // No character of UTF-16 takes more than three bytes of UTF-8.
  const bytes = await readStart(path, 3 * (mostCharacters + 1))
  return bytes.subarray(0, sniffedBytes).includes(0) ? undefined : cutText(bytes.toString(), mostCharacters)
}

/** Nothing for a file that is too large, or too much to draw. */
export async function readDataURL(
  { path, sizeBytes }: CachedDriveFile,
  mediaType: string,
): Promise<string | undefined> {
  if (sizeBytes > largestDataUrlBytes) return undefined
  const bytes = await readStart(path, largestDataUrlBytes + 1)
  if (bytes.length > largestDataUrlBytes || (mediaType === 'image/svg+xml' && isEndlessSvg(bytes))) return undefined
  return dataUrlOf(mediaType, bytes)
}

function readStart(path: string, byteCount: number): Promise<Buffer> {
  return buffer(createReadStream(path, { end: byteCount - 1, highWaterMark: MiB }))
}
