/*
 * Fetches a file of a message and turns it into something that can be shown: text, an archive
 * listing, a Blob or an address. The entry decides whether the original or a derived preview is
 * read. Pictures that fit the image store come from there, and the rest is requested from the
 * service and sorted by the type of the answer.
 */
import * as v from 'valibot'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { acquireCollaborationImage } from '../media/window-media.ts'
import { CollaborationApi } from '../service/collaboration-api.ts'
import { fitsImageStore, previewBlobType, previewRenderKind, previewSourceKind } from './preview-kinds.ts'

const textPreviewLimit = 2 * MiB

/**
 * A listing with another version or kind makes the parse throw, which rejects the whole load.
 * Fields marked nullish may be null or absent, so readers need a fallback.
 */
const listingSchema = v.object(
  {
    schema_version: v.literal('virelo.collaboration-file-preview/v1'),
    kind: v.literal('archive'),
    archive_format: v.optional(v.string(), ''),
    total_entries: v.nullish(v.number()),
    scanned_entries: v.nullish(v.number()),
    truncated: v.nullish(v.boolean()),
    entries: v.array(
      v.object({
        path: v.string(),
        kind: v.string(),
        size_bytes: v.nullish(v.number()),
        unsafe_path: v.nullish(v.boolean()),
        encrypted: v.nullish(v.boolean()),
      }),
    ),
  },
  'Archive preview payload is invalid',
)

export type ArchiveListing = v.InferOutput<typeof listingSchema>

export type PreviewContent =
  | { kind: 'unsupported' }
  | { kind: 'text'; text: string; truncated: boolean }
  | { kind: 'archive'; listing: ArchiveListing }
  | { kind: 'pdf'; file: Blob }
  | { kind: 'image' | 'audio' | 'video'; url: string }

/** An address in the result lasts until `signal` is aborted. */
export async function loadPreview(entry: CollaborationFileEntry, signal: AbortSignal): Promise<PreviewContent> {
  const source = previewSourceKind(entry)
  const isDerived = source === 'derived'
  if (source === 'unsupported' || (isDerived && !entry.preview_path)) return { kind: 'unsupported' }
  if (fitsImageStore(entry)) {
    const image = acquireCollaborationImage((isDerived ? entry.preview_path : entry.content_path) ?? '')
    // Registered before the wait, so an abort during loading releases the picture too.
    signal.addEventListener('abort', image.release)
    return { kind: 'image', url: await image.ready }
  }

  const file = await CollaborationApi[isDerived ? 'filePreview' : 'fileContent'](entry, signal)
  const kind = previewRenderKind(entry, file.type)
  // Slicing first avoids decoding a huge file whole. Of a 3 MiB text the first 2 MiB are shown and
  // it counts as truncated, while one of exactly 2 MiB doesn't.
  const readText = () => file.slice(0, textPreviewLimit).text()
  switch (kind) {
    case 'unsupported':
      return { kind }
    case 'text':
      return { kind, text: await readText(), truncated: file.size > textPreviewLimit }
    case 'archive':
      return { kind, listing: v.parse(listingSchema, JSON.parse(await readText())) }
    case 'pdf':
      return { kind, file }
    default:
      // Slicing the full length keeps the bytes and only gives the Blob another type.
      return { kind, url: objectUrlUntil(signal, file.slice(0, file.size, previewBlobType(entry, kind, file.type))) }
  }
}

export function objectUrlUntil(signal: AbortSignal, file: Blob): string {
  // A signal that is already aborted won't fire the event again, so an address made now would
  // never be revoked.
  signal.throwIfAborted()
  const url = URL.createObjectURL(file)
  signal.addEventListener('abort', () => URL.revokeObjectURL(url))
  return url
}
