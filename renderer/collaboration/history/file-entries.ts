/*
 * Turns the different ways in which a message can carry files into one list of entries. A
 * composition's parts, references with their actions, and a plain message all end up in the same
 * shape, so a gallery or a quote needs to know only that one. The picture helpers build on this
 * list: they filter it by media type or file name and reduce each entry to what a preview needs.
 */
import {
  type CollaborationMessage,
  type FilePart,
  isRecalled,
  type ObjectRef,
  type ObjectRefAction,
  type ReplyPreview,
} from '../../../common/collaboration/index.ts'

/** One picture or file of a message, in the shape of a direct file message, which is its own entry. */
export interface CollaborationFileEntry extends CollaborationMessage {
  schema_version?: string
  /** Its place among the message's references or parts. */
  gallery_ref_index?: number
}

export type ImageSummary = NonNullable<ReplyPreview['image']>

const imageName = /\.(png|jpe?g|webp|gif|bmp|avif|ico|tiff?|jp2|j2k|psd)$/i

export function messageFileEntries(message: CollaborationMessage): CollaborationFileEntry[] {
  const { composition, object_refs: references, object_ref_actions: actions } = message
  // A recalled message yields nothing, whatever it still carries.
  if (isRecalled(message)) return []
  // Comes first, so a message with a composition is read by its parts even if it has references as
  // well.
  if (composition) {
    return composition.parts.flatMap(part =>
      part.kind === 'image' || part.kind === 'file' ? compositionFileEntry(message, part) : [],
    )
  }
  // The message itself is the entry here, even when it is plain text. Callers who want pictures
  // have to filter, as `imageSummaries` does.
  if (!references) return [message]
  return (actions ?? []).flatMap(action => {
    // An action without an index looks up -1 and finds nothing, so it is skipped, as is one whose
    // index is out of range.
    const reference = references[action.ref_index ?? -1]
    return reference ? objectRefFileEntry(message, reference, action) : []
  })
}

function objectRefFileEntry(
  message: CollaborationMessage,
  reference: ObjectRef,
  action: ObjectRefAction,
): CollaborationFileEntry {
  // The fields after the spread add to or replace those of the common entry. The file name comes
  // from the action, then from the reference's title, and is otherwise null.
  return {
    ...entryOf(message, action),
    thread_id: message.message_id,
    body: reference.safe_summary,
    object_ref: reference,
    gallery_ref_index: action.ref_index ?? message.object_refs?.indexOf(reference),
    file_name: action.file_name ?? reference.safe_title ?? null,
    recalled: message.recalled,
  }
}

export function compositionFileEntry(message: CollaborationMessage, part: FilePart): CollaborationFileEntry {
  const thread_id = message.composition?.conversation_id
  // `part_index` tells apart several files of one message, which otherwise share their message id.
  return { ...entryOf(message, part), thread_id, body: null, object_ref: null, gallery_ref_index: part.part_index }
}

/** Takes only the known fields of `file`, so that a part can't pose as another message. */
function entryOf(message: CollaborationMessage, file: FilePart | ObjectRefAction): CollaborationFileEntry {
  const { message_id, sender_principal_id, sequence_no, created_at } = message
  // The defaults apply only to fields that are missing, and turn them into null.
  const { file_name, media_type = null, size_bytes = null, content_path, preview_path, download_path, save_path } = file
  return {
    schema_version: 'virconnect.direct-message/v1',
    message_id,
    sender_principal_id,
    sequence_no,
    created_at,
    message_type: 'file',
    file_name,
    media_type,
    size_bytes,
    file_grant_id: null,
    content_path,
    preview_path,
    download_path,
    save_path,
  }
}

export function looksLikeImage({ media_type, file_name }: Pick<FilePart, 'media_type' | 'file_name'>): boolean {
  // Either sign is enough: a file named a.PNG counts even if its media type is
  // application/octet-stream or missing.
  return /^image\//i.test(media_type ?? '') || imageName.test(file_name ?? '')
}

export function isImageEntry(entry: CollaborationFileEntry): boolean {
  return !isRecalled(entry) && looksLikeImage(entry)
}

/** Two entries are the same picture exactly when their keys are equal. */
export function imageEntryKey({
  message_id,
  gallery_ref_index = 0,
  object_ref = null,
}: CollaborationFileEntry): string {
  // The defaults make a missing field equal to its plain value: message m1 without index or
  // reference gives m1:0:null, the same as with index 0.
  return `${message_id}:${gallery_ref_index}:${JSON.stringify(object_ref)}`
}

export function imageSummaries(message: CollaborationMessage): ImageSummary[] {
  // Empty names and media types are replaced too, since `||` treats them as missing. A missing
  // content path becomes an empty string, so the summary still exists.
  return messageFileEntries(message)
    .filter(isImageEntry)
    .map(entry => ({
      file_name: entry.file_name || '图片',
      media_type: entry.media_type || 'image/*',
      content_path: entry.content_path ?? '',
      preview_path: entry.preview_path ?? undefined,
    }))
}

export function firstImageSummary(message: CollaborationMessage): ImageSummary | undefined {
  // Undefined when the message has no picture or was recalled.
  return imageSummaries(message)[0]
}
