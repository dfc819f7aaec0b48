import {
  type CollaborationMessage,
  type CompositionPart,
  isRecalled,
  type ReplyPreview,
} from '../../../common/collaboration/index.ts'
import {
  firstImageSummary,
  type ImageSummary,
  imageSummaries,
  looksLikeImage,
  messageFileEntries,
} from './file-entries.ts'

/** The quoted message, as a composer shows it. */
export interface ReplyDraft {
  messageId: string
  author: string
  summary: string
  images?: ImageSummary[]
  createdAt?: string
}

/**
 * Leaves out the pictures and the time, so a draft made before the recall keeps none of the
 * content.
 */
export function withdrawnReply({ messageId, author }: ReplyDraft): ReplyDraft {
  return { messageId, author, summary: '原消息已不可用' }
}

/** Stands for a picture whose path only the quoted message's context can tell. */
const unknownImage: ImageSummary = { file_name: '引用的图片', media_type: 'image/*', content_path: '' }

export function stripStickerMarkers(text: string | null | undefined): string {
  // A marker needs at least one character as its name, otherwise it stays in the text.
  return (text ?? '').replace(/\[VL *表情[：:] *([^\]\r\n]+)\]/g, '$1')
}

export function replyDraftFromMessage(message: CollaborationMessage, author: string): ReplyDraft {
  const images = imageSummaries(message)
  const summary = summaryOf(message, images.length > 0)
  const reply = { messageId: message.message_id, author, summary, images, createdAt: message.created_at }
  return isRecalled(message) ? withdrawnReply(reply) : reply
}

function summaryOf(message: CollaborationMessage, hasImages: boolean): string {
  // Pictures give an empty text and are filtered out, so they leave no double space: 'a', a
  // picture and x.pdf become 'a [文件] x.pdf'.
  if (message.composition) return message.composition.parts.map(partSummary).filter(Boolean).join(' ').trim()
  // With pictures the text stays empty, even if there is a body. Otherwise the body comes first,
  // then the first file's name, then a general label.
  return hasImages ? '' : message.body || messageFileEntries(message)[0]?.file_name || '[消息]'
}

function partSummary(part: CompositionPart): string {
  if (part.kind === 'text') return part.text
  if (part.kind === 'sticker') return part.label ?? ''
  return looksLikeImage(part) ? '' : `[文件] ${part.file_name ?? ''}`
}

/** Settles a quote's picture: from the quoted message when that is at hand, else from what was known before. */
export function resolveReplyImage(
  { image: _, ...reply }: ReplyPreview,
  quoted?: CollaborationMessage,
  previous?: ReplyPreview | null,
): ReplyPreview {
  if (!reply.available) return reply
  if (quoted && isRecalled(quoted)) return { message_id: reply.message_id, available: false }
  // The earlier picture counts only if it belongs to the same quoted message.
  const known = previous?.message_id === reply.message_id ? previous.image : undefined
  const image = quoted ? firstImageSummary(quoted) : (known ?? (speaksOfImage(reply) ? unknownImage : undefined))
  return image ? { ...reply, image } : reply
}

function speaksOfImage({ has_images, summary = '' }: ReplyPreview): boolean {
  if (has_images === true || /^\[(图片|image)\]/i.test(summary)) return true
  // The whole summary serves as the file name, trimmed so that trailing spaces don't follow the
  // extension.
  return /^\[(文件|file)\]/i.test(summary) && looksLikeImage({ file_name: summary.trimEnd() })
}
