import type { UploadedFile } from '../../http/body.ts'

export type FileCategory = 'image' | 'document' | 'other'

export const officeName = /\.(docx?|pptx?|xls[xm]?|od[tsp]|rtf)$/i

const pictureName = /\.(png|jpe?g|webp|gif|bmp|avif|ico|tiff?|jp2|j2k|psd)$/i
const documentName = /\.(pdf|txt|md|markdown|csv|tsv|tex)$/i

/** Clients refuse a picture that is served under any other type, and not every system names one when it sends a file. */
const typesByName: [RegExp, string][] = [
  [/\.png$/i, 'image/png'],
  [/\.jpe?g$/i, 'image/jpeg'],
  [/\.webp$/i, 'image/webp'],
  [/\.gif$/i, 'image/gif'],
]

/** The type goes out again as a header, so only a well-formed one is kept. */
export function mediaTypeOf({ name, type }: Pick<UploadedFile, 'name' | 'type'>): string {
  const given = /^[\w.+-]{1,64}\/[\w.+-]{1,128}(?=;|$)/.exec(type)?.[0].toLowerCase()
  if (given && given !== 'application/octet-stream') return given
  return typesByName.find(([pattern]) => pattern.test(name))?.[1] ?? 'application/octet-stream'
}

/**
 * The name ends up in other people's drives and download folders, where it must not be a path. A mark that turns the
 * writing direction would let `gnp.exe` be read as `exe.png`.
 */
export function plainName(name: string): string {
  return name
    .replaceAll(/[\\/\x00-\x1f\x7f\p{Bidi_Control}]/gu, '_')
    .trim()
    .replace(/^\.*$/, '文件')
}

export function categoryOf(name: string, mediaType: string): FileCategory {
  if (mediaType.startsWith('image/') || pictureName.test(name)) return 'image'
  return mediaType.startsWith('text/') || officeName.test(name) || documentName.test(name) ? 'document' : 'other'
}
