import { literalPattern } from '../../../../lib/pure/text/literal-pattern.ts'
import { formatFileSize } from '../../content/file-card.tsx'
import type { CollaborationFileEntry } from '../../history/file-entries.ts'
import { stripStickerMarkers } from '../../history/quotes.ts'
import { formatExactCollaborationTime } from '../../parts/times.ts'
import type { ConversationToolEntry } from '../../service/tool-pages.ts'

export const rowIdOf = (entry: ConversationToolEntry): string => entry.row_id || entry.message_id

export function rowTimeOf({ created_at }: ConversationToolEntry): string {
  return created_at ? formatExactCollaborationTime(created_at) : '时间未知'
}

/** A composed message has the type `text`, so the rows of its attachments are known by their `actions`. */
export function standsForFile({ available, actions, message }: ConversationToolEntry): boolean {
  const hasReference = Boolean(message?.object_ref || message?.object_refs?.length)
  return available === true && (Boolean(actions) || (message?.message_type !== 'text' && hasReference))
}

export function fileFromToolEntry(entry: ConversationToolEntry): CollaborationFileEntry {
  const { message, message_id } = entry
  const index = entry.ref_index ?? 0
  const action = entry.actions ?? message?.object_ref_actions?.find(({ ref_index }) => ref_index === index)
  const reference = message?.object_refs?.[index]
  return {
    message_id,
    sequence_no: 0,
    sender_principal_id: '',
    created_at: entry.created_at ?? '',
    ...message,
    ...action,
    composition: undefined,
    gallery_ref_index: index,
    message_type: 'file',
    file_name: entry.file_name || message?.file_name || reference?.safe_title || '文件',
    media_type: entry.media_type || message?.media_type || action?.media_type,
    size_bytes: entry.size_bytes ?? message?.size_bytes ?? action?.size_bytes,
    object_ref: message?.object_ref ?? reference,
  }
}

/** What is left of a row whose message was recalled. */
export function withdrawn({ row_id, message_id, author, created_at }: ConversationToolEntry): ConversationToolEntry {
  return { row_id, message_id, author, created_at, available: false }
}

export function snippetOf({ message, file_name }: ConversationToolEntry): string {
  const titles = message?.object_refs?.map(reference => reference.safe_title || '[文件]').join('、')
  return stripStickerMarkers(message?.body) || message?.file_name || titles || file_name || '[分享]'
}

/** The first match, whatever its case, with as much of the text around it as a row shows. */
export function splitAtMatch(text: string, wanted: string): { before: string; match: string; after: string } {
  // Not by lower-casing both: that changes the length of some letters, and would move the mark.
  const found = wanted ? new RegExp(literalPattern(wanted), 'iu').exec(text) : null
  if (!found) return { before: text.slice(0, 500), match: '', after: '' }
  const [match] = found
  const end = found.index + match.length
  return { before: text.slice(Math.max(0, found.index - 90), found.index), match, after: text.slice(end, end + 240) }
}

export function fileBadgeOf(name: string | null | undefined): string {
  return (name?.split('.').at(-1) || 'FILE').slice(0, 4).toUpperCase()
}

export function formatConversationFileSize(bytes: number | null | undefined): string {
  return typeof bytes === 'number' ? formatFileSize(bytes) : '大小未知'
}
