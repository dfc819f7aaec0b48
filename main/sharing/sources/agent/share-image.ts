/*
 * Checks a picture given as a data URL and takes it apart into hash, plain name, type and base64
 * data. `checkShareImage` throws on any mismatch, and `findShareImage` wraps it for callers that
 * go on without the picture.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { sniffImageType } from '../../../../lib/pure/sniff-image-type.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'
import { lastSegment } from '../../../../lib/pure/text/last-segment.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import type { ShareImage } from '../../outbox/payloads.ts'

export const maxImageBytes = 8 * MiB

/**
 * Base64 takes four characters for every three bytes, and the 100 leaves room for the `data:`
 * prefix. Longer input is refused before it is matched or decoded.
 */
const maxDataUrlLength = Math.ceil(maxImageBytes / 3) * 4 + 100
const dataUrl = /^data:(image\/(?:png|jpeg|gif|webp));base64,([A-Za-z\d+/]*={0,2})$/

const unavailable = (message: string) => new DesktopError('SHARE_IMAGE_UNAVAILABLE', message)

/** Passes only a picture that is what it claims to be, and takes the folders off its name. */
export function checkShareImage(dataURL: string | undefined, name: string): ShareImage {
  if (!dataURL || dataURL.length > maxDataUrlLength) throw unavailable('图片缺失或超过 8 MiB，请缩小分享范围。')
  const [, mime_type, data_base64] = dataUrl.exec(dataURL) ?? []
  if (!mime_type || data_base64 === undefined) throw unavailable('图片原件暂不可用。')
  const bytes = Buffer.from(data_base64, 'base64')
  // `Buffer.from` tolerates sloppy base64, so encoding again proves the text canonical: `QQ`
  // passes the pattern but comes back as `QQ==` and is refused.
  if (bytes.length > maxImageBytes || bytes.toString('base64') !== data_base64 || sniffImageType(bytes) !== mime_type) {
    throw unavailable('图片格式与原件不一致。')
  }
  const plainName = cutText(lastSegment(name).replace(/[:\u0000-\u001f]/g, ''), 255) || '图片'
  return { id: sha256Hex(bytes), name: plainName, mime_type, data_base64 }
}

export function findShareImage(dataURL: string | undefined, name: string): ShareImage | undefined {
  try {
    return checkShareImage(dataURL, name)
  } catch {
    // While a source is built, a bad picture only makes its own message unavailable.
    return undefined
  }
}
