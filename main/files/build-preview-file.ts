/*
 * Turns a file's name and bytes into a preview: a data URL for images, PDFs, audio and video, or
 * decoded text. The lenient builder goes by the first bytes, then the extension, then tries text,
 * and falls back to `binary`. The strict one uses the name only to tell CSV from other text, and
 * throws when the bytes don't fit.
 */
import { constants } from 'node:buffer'
import { extname } from 'node:path'
import { DesktopError } from '../../common/errors/index.ts'
import type { PreviewFile, PreviewKind } from '../../common/files/index.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { sniffImageType } from '../../lib/pure/sniff-image-type.ts'
import { dataUrlOf } from './data-url.ts'
import { isEndlessSvg } from './endless-svg.ts'

export const strictTextLimitBytes = MiB

/** The engine has no longer strings. The margin is for the start of the data URL. */
const dataUrlLimitBytes = ((constants.MAX_STRING_LENGTH - 64) / 4) * 3

const imageTypes: Record<string, string> = {
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.avif': 'image/avif',
}

const playableTypes: Record<string, string> = {
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg',
  '.flac': 'audio/flac',
  '.aac': 'audio/aac',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.m4v': 'video/mp4',
}

/** Never fails: what can't be shown is `binary`. The caller bounds the read. */
export function buildPreviewFile(name: string, bytes: Uint8Array, path = name): PreviewFile {
  const extension = extname(name).toLowerCase()
  const binary: PreviewFile = { name, path, kind: 'binary', text: '', size: bytes.length }
  const media = mediaOf(extension, bytes)
  // Checked before encoding: base64 makes four characters of three bytes, and a string over the
  // engine's limit would throw.
  if (media && bytes.length > dataUrlLimitBytes) return binary
  // An endless SVG isn't drawn but falls through to the text branch, which shows its source with a
  // notice.
  const isEndless = media?.type === imageTypes['.svg'] && isEndlessSvg(bytes)
  if (media && !isEndless) return { ...binary, kind: media.kind, dataURL: dataUrlOf(media.type, bytes) }
  const encoding = encodingOf(bytes)
  const text = encoding && decode(bytes, encoding)
  if (text === undefined) return binary
  const notice = isEndless ? '此图片重复引用过多，无法绘制，因此显示其源代码。' : undefined
  return { ...binary, kind: extension === '.csv' ? 'csv' : 'text', text, notice }
}

/** Takes only what the bytes themselves show to be an image, a PDF or a small UTF-8 text. */
export function buildStrictPreviewFile(name: string, bytes: Uint8Array, path = name): PreviewFile {
  const imageType = sniffImageType(bytes)
  if (imageType) return { name, path, kind: 'image', text: '', dataURL: dataUrlOf(imageType, bytes) }
  if (isPdf(bytes)) return { name, path, kind: 'pdf', text: '', dataURL: dataUrlOf('application/pdf', bytes) }
  // The zero byte rules out UTF-16 as well as binary data: `\xff\xfea\0` is text to the lenient
  // builder but ends here.
  if (bytes.length > strictTextLimitBytes || bytes.includes(0)) {
    throw new DesktopError('PREVIEW_LIMIT', '文本预览支持 1 MiB 以内的 UTF-8 文件，图片及 PDF 支持 20 MiB。')
  }
  const text = decode(bytes, 'utf-8')
  if (text === undefined) throw new DesktopError('PREVIEW_FORMAT', '此文件不是 UTF-8 文本或支持的图片/PDF。')
  return { name, path, kind: /\.csv$/i.test(name) ? 'csv' : 'text', text }
}

function mediaOf(extension: string, bytes: Uint8Array): { kind: PreviewKind; type: string } | undefined {
  // The bytes win over the name, so `GIF89a` in `a.txt` is an image. The extension counts only
  // when they show nothing.
  const image = sniffImageType(bytes) ?? imageTypes[extension]
  if (image) return { kind: 'image', type: image }
  const playable = playableTypes[extension]
  if (isPdf(bytes)) return { kind: 'pdf', type: playable ?? 'application/pdf' }
  return playable ? { kind: playable.startsWith('audio') ? 'audio' : 'video', type: playable } : undefined
}

const isPdf = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-'

export const hasUtf16Mark = (bytes: Uint8Array) => encodingOf(bytes.subarray(0, 2))?.startsWith('utf-16') === true

/**
 * The marks come before the search for zeros, since UTF-16 holds a zero byte for each Latin
 * letter. Without a mark, a zero means that this is no text.
 */
function encodingOf(bytes: Uint8Array): string | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le'
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be'
  return bytes.includes(0) ? undefined : 'utf-8'
}

function decode(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    // `fatal` makes invalid bytes throw where they would otherwise become replacement characters.
    // The decoder also drops a byte order mark, so `\xef\xbb\xbf1,2` gives `1,2`.
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    // An invalid sequence, or more text than a string can hold.
    return undefined
  }
}
