/*
 * Collects the images of a user message for display, from inline data URLs or from copies in one
 * folder. Parts are read one after the other, because each image with data lowers the budget left
 * for the next. The bytes decide the media type, and an image that fails a check keeps its place
 * without data. A separate reader for single image files throws instead.
 */
import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { attachmentLimits, type MessageImage } from '../../../common/files/index.ts'
import { fieldsOf, isTextBetween, parseJson } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { type ImageType, sniffImageType } from '../../../lib/pure/sniff-image-type.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { dataUrlOf, readFileBounded } from '../../files/index.ts'
import { clipItemText, type ItemFields, listOf } from '../display/item-text.ts'

/**
 * The bytes serve only for the check and the data URL; they are taken off before an image is
 * returned.
 */
interface ReadImage extends MessageImage {
  bytes?: Buffer
}

const copyName = /^[0-9a-f-]{36}(\.[a-z0-9]+)?$/
const inlineImage = /^data:image\/(?:png|jpeg|gif|webp);base64,/
/**
 * Base64 turns each started group of three bytes into four characters, so 4 bytes need 8.
 */
const base64Length = (bytes: number) => Math.ceil(bytes / 3) * 4

/** The record beside a copy may hold the whole image as a data URL. */
const sidecarLimitBytes = base64Length(attachmentLimits.fileBytes) + KiB

export function imagePartsOf(parts: unknown): ItemFields[] {
  return listOf(parts)
    .map(fieldsOf)
    .filter(({ type }) => type === 'localImage' || type === 'image')
}

/** An image that can't be read within the limits stays in the list, without its data. */
export async function userMessageImages(parts: unknown, root: string): Promise<MessageImage[]> {
  const images: MessageImage[] = []
  let budgetBytes: number = attachmentLimits.totalBytes
  for (const { type, path, url } of imagePartsOf(parts).slice(0, attachmentLimits.count)) {
    const limitBytes = Math.min(attachmentLimits.fileBytes, budgetBytes)
    const { bytes, ...image } = type === 'image' ? readInline(url, limitBytes) : await readCopy(path, root, limitBytes)
    // The length is compared again because the limit on an inline URL is slightly generous.
    // Unrecognised bytes use up no budget.
    const mediaType = bytes && bytes.length <= budgetBytes && sniffImageType(bytes)
    if (mediaType) budgetBytes -= bytes.length
    images.push(mediaType ? { ...image, dataURL: dataUrlOf(mediaType, bytes) } : image)
  }
  return images
}

function readInline(url: unknown, limitBytes: number): ReadImage {
  // The length is checked before decoding, so an oversized URL is never turned into a buffer. The
  // 100 extra characters leave room for the prefix.
  if (!isTextBetween(url, 0, base64Length(limitBytes) + 100) || !inlineImage.test(url)) return { name: '图片' }
  const bytes = Buffer.from(url.replace(inlineImage, ''), 'base64')
  return { id: sha256Hex(bytes), name: '图片', bytes }
}

async function readCopy(path: unknown, root: string, limitBytes: number): Promise<ReadImage> {
  if (typeof path !== 'string') return { name: '图片' }
  const id = basename(path)
  try {
    // Both folders are resolved first, so a root that is reached through a link still compares
    // equal.
    const [folder, realRoot] = await Promise.all([realpath(dirname(path)), realpath(root)])
    if (!copyName.test(id) || folder !== realRoot) return { id, name: id }
    const bytes = await readFileBounded(join(folder, id), limitBytes)
    return { id, name: (await originalNameOf(folder, id)) || id, bytes }
  } catch {
    // A missing or oversized copy must not fail the whole message, so it is listed by its file
    // name.
    return { id, name: id }
  }
}

async function originalNameOf(root: string, copy: string): Promise<string> {
  // The first 36 characters are the id, so a copy named id.png has its record in id.json.
  const sidecar = join(root, `${copy.slice(0, 36)}.json`)
  const text = await readFileBounded(sidecar, sidecarLimitBytes).then(String, () => '')
  return clipItemText(fieldsOf(parseJson(text)).name, 255)
}

export async function readSupportedImage(path: string, base = ''): Promise<{ bytes: Buffer; mediaType: ImageType }> {
  const bytes = await readFileBounded(await realpath(resolve(base, path)))
  // The type comes from the content, so a misleading extension has no effect.
  const mediaType = sniffImageType(bytes)
  if (!mediaType) throw new Error('此文件不是受支持的图像。')
  return { bytes, mediaType }
}
