import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../lib/files/write-atomic.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { type Entry, type Part, type Picture, textPart } from './conversation.ts'

const longestSidePixels = 2048
/** The gateway takes 48 MiB, but the proxy for a user's own endpoint only 32. */
const requestLimitBytes = 30 * MiB

/** Keeps a scaled copy, since the original may be gone by the next request. What can't be read becomes a remark. */
export async function keepPicture(folder: string, source: string | Buffer): Promise<Part> {
  try {
    const { data, format } = await scale(typeof source === 'string' ? await readFile(source) : source)
    const file = `${sha256Hex(data)}.${format}`
    await writeAtomic(join(folder, file), data)
    return { type: 'picture', file, mime: `image/${format}`, bytes: data.length }
  } catch (error) {
    return textPart(`[A picture could not be read: ${messageOf(error)}]`)
  }
}

export const bytesOfDataUrl = (url: string): Buffer => Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')

async function scale(bytes: Buffer) {
  const { default: sharp } = await import('sharp')
  sharp.cache(false)
  const image = sharp(bytes)
  // Photographs stay small as JPEG; plots and screenshots stay legible as PNG.
  const format = (await image.metadata()).format === 'jpeg' ? 'jpeg' : 'png'
  const data = await image
    .autoOrient()
    .resize(longestSidePixels, longestSidePixels, { fit: 'inside', withoutEnlargement: true })
    .toFormat(format, format === 'jpeg' ? { quality: 90 } : {})
    .toBuffer()
  return { data, format }
}

/** The newest pictures that fit into a request beside `otherBytes` of text. */
export function picturesThatFit(entries: Entry[], otherBytes: number): Picture[] {
  const pictures = entries
    .flatMap(entry => ('parts' in entry ? entry.parts : []))
    .filter(part => part.type === 'picture')
  let roomBytes = requestLimitBytes - otherBytes
  return pictures.toReversed().filter(picture => {
    roomBytes -= Math.ceil(picture.bytes / 3) * 4
    return roomBytes >= 0
  })
}

export async function readDataUrls(folder: string, pictures: Picture[]): Promise<Map<Picture, string>> {
  const urls = new Map<Picture, string>()
  for (const picture of pictures) {
    const data = await unlessMissing(readFile(join(folder, picture.file), 'base64'))
    if (data) urls.set(picture, `data:${picture.mime};base64,${data}`)
  }
  return urls
}
