import type { PreviewFile, PreviewKind } from '../../../common/files/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { CachedDriveFile } from '../cache/cache-entry.ts'
import { readDataURL, readText } from '../cache/cached-content.ts'
import type { ReadNode } from './drive-reader.ts'

/** A molecule's structure that is cut short shows a fragment, or nothing. */
const mostShownCharacters = 20 * MiB

const formats = new Map<string, [kind: PreviewKind, mediaType?: string]>([
  ['png', ['image', 'image/png']],
  ['jpg', ['image', 'image/jpeg']],
  ['jpeg', ['image', 'image/jpeg']],
  ['webp', ['image', 'image/webp']],
  ['gif', ['image', 'image/gif']],
  ['svg', ['image', 'image/svg+xml']],
  ['pdf', ['pdf', 'application/pdf']],
  ['mp3', ['audio', 'audio/mpeg']],
  ['wav', ['audio', 'audio/wav']],
  ['m4a', ['audio', 'audio/mp4']],
  ['ogg', ['audio', 'audio/ogg']],
  ['mp4', ['video', 'video/mp4']],
  ['webm', ['video', 'video/webm']],
  ['mov', ['video', 'video/quicktime']],
  ['csv', ['csv']],
  ['tsv', ['csv']],
])

export async function buildDrivePreview({ id, name }: ReadNode, file: CachedDriveFile): Promise<PreviewFile> {
  const format = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const [kind, mediaType] = formats.get(format) ?? ['text']
  const preview = { path: `cloud://${id}`, name, size: file.sizeBytes, format, cache_hit: file.hit }
  const dataURL = mediaType && (await readDataURL(file, mediaType))
  if (dataURL) return { ...preview, kind, text: '', dataURL }
  // The start of a large PDF may pass for text, which no viewer could draw. An image that is text shows its source.
  const isText = !mediaType || format === 'svg'
  const text = isText ? await readText(file, mostShownCharacters) : undefined
  if (text === undefined) return { ...preview, kind: 'binary', text: '' }
  return { ...preview, kind: mediaType ? 'text' : kind, text }
}
