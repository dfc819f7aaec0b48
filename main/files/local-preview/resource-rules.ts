/*
 * Holds the rules for what the preview may serve, without touching the disk. Paths are decoded and
 * checked segment by segment, the ending of a name decides the media type, and the type decides
 * the size limit and whether the content counts as text. Range headers become inclusive byte
 * positions, and the first two bytes of a file tell its charset.
 */
import { extname } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { isDeviceName } from '../../../lib/pure/text/device-name.ts'

export interface ByteRange {
  start: number
  /** The last byte, not the one after it. */
  end: number
  /**
   * True when a range was asked for, even one that covers the whole file.
   */
  partial: boolean
}

const mediaTypes: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.json': 'application/json',
  '.txt': 'text/plain',
  '.csv': 'text/csv',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.m4a': 'audio/mp4',
}

/**
 * The leading dot also catches `.` and `..`. Windows drops a dot or space at the end, so `a.txt.`
 * would open `a.txt`.
 */
const isBlocked = (segment: string) => /^\.|[. ]$/.test(segment) || isDeviceName(segment)

export const pathBlockedError = () => new DesktopError('PATH_BLOCKED', 'PATH_BLOCKED')

/** Nothing else is served. */
export const findMediaType = (path: string): string | undefined => mediaTypes[extname(path).toLowerCase()]
export const isHtmlPath = (path: string) => findMediaType(path) === 'text/html'
/**
 * JSON and SVG count as text, so they are converted to UTF-8 too.
 */
export const isTextType = (type: string) => /^(text\/|application\/json|image\/svg)/.test(type)
export const resourceLimitBytes = (type: string) => (/^(audio|video)\//.test(type) ? 64 : 20) * MiB
export const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/')

/** Takes a URL's path as it was sent, and returns the path in the project. Hidden names are refused, too. */
export function checkPreviewResourcePath(encoded: string): string {
  const path = decodePath(encoded)
  // An encoded slash must be looked for before decoding, since afterwards it can't be told from a
  // real separator.
  if (path === undefined || /%2f|%5c/i.test(encoded) || /[\0\\:]/.test(path)) throw pathBlockedError()
  const segments = path.split('/').filter(Boolean)
  if (segments.some(isBlocked)) throw pathBlockedError()
  // Empty segments are gone: `/assets//a.txt` gives `assets/a.txt`, and `/` gives an empty text
  // that callers have to handle.
  return segments.join('/')
}

export function decodePath(encoded: string): string | undefined {
  try {
    return decodeURIComponent(encoded)
  } catch {
    return undefined
  }
}

/** Returns nothing for a range that can't be satisfied. */
export function parseByteRange(header: string | undefined, size: number): ByteRange | undefined {
  // For an empty file the end is -1, which gives a length of 0.
  if (header === undefined) return { start: 0, end: size - 1, partial: false }
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? []
  // A missing side counts as 0 here and passes, but `bytes=-` and a header that doesn't match
  // leave both sides empty.
  if (!(first || last) || ![first, last].map(Number).every(Number.isSafeInteger)) return undefined
  // Without a first number the last one is a length from the end: `-3` of 10 bytes starts at 7,
  // and `-30` at 0.
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end ? { start, end, partial: true } : undefined
}

export function charsetOf([first, second]: Uint8Array): string {
  // An empty file has no first byte and falls through to UTF-8.
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  return first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8'
}
