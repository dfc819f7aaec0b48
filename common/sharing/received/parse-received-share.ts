/*
 * Checks a whole received share and builds the typed content that the rest of the program works
 * with. The outer shape comes first, then the conversations, the files, the rules of the source
 * kind and last the optional details. The source kind steers which lists are read: merged messages
 * get tighter limits, and file trees get entries and perhaps literatures. Any failure throws and
 * nothing partial is returned.
 */
import { fieldsOf, isTextBetween, oneOf } from '../../../lib/pure/records.ts'
import { isShareTimestamp, isTimeText } from '../share-expiry.ts'
import { isServiceId } from '../share-ids.ts'
import { maxShareTitleLength, shareLimits } from '../share-limits.ts'
import type { SourceContext } from '../share-source.ts'
import { parseConversations } from './parse-conversations.ts'
import { fitInOneShare, parseEntries, parseFile, parseLiteratures } from './parse-files.ts'
import { hasFileTree, type ReceivedShareContent, receivedSourceKinds } from './received-share.ts'

const isListUpTo = (value: unknown, most: number): value is unknown[] => Array.isArray(value) && value.length <= most

/** The record is another person's. The order of the checks decides which sentence the user reads. */
export function parseReceivedShareContent(received: unknown, deliveryId: string): ReceivedShareContent {
  const record = fieldsOf(received)
  const { title, allow_download } = record
  // The record must name the delivery that was asked for; an answer about another one is refused
  // even if it is well formed.
  if (
    !isServiceId('delivery', deliveryId) ||
    record.delivery_id !== deliveryId ||
    !isTextBetween(title, 0, maxShareTitleLength) ||
    !isListUpTo(record.conversations, 100) ||
    !isListUpTo(record.files, 1000) ||
    typeof allow_download !== 'boolean'
  ) {
    throw new Error('分享内容格式不受支持')
  }
  const kind = oneOf(record.source_kind, receivedSourceKinds)
  // The conversations get the files as received, because their parts refer to them. The files
  // themselves are checked on the next line.
  const conversations = parseConversations(record.conversations, kind, record.files)
  const files = record.files.map(file => parseFile(file, kind))
  const content: ReceivedShareContent = { delivery_id: deliveryId, title, conversations, files, allow_download }
  if (kind) content.source_kind = kind
  if (kind === 'vrd_direct_record') checkMergedMessages(content)
  if (hasFileTree(kind)) {
    // The entries may be empty for library objects but not for local files, which is what the last
    // argument says.
    content.entries = parseEntries(record.entries, files, kind === 'vrd_local_files')
    if (kind === 'vrd_library_objects') {
      // This must follow parseEntries, since the number of entries counts toward the same limit.
      content.literatures = parseLiteratures(record.literatures, content.entries.length, files)
    }
    // Permissions are read leniently: a missing or malformed list just leaves the right out.
    // Outside file trees `save_copy` has no effect.
    if (Array.isArray(record.permissions) && record.permissions.includes('save_copy')) content.allow_save_copy = true
  }
  return { ...content, ...parseDetails(record) }
}

function checkMergedMessages({ conversations, files }: ReceivedShareContent): void {
  // The messages are counted over all conversations together, so two conversations of 60 messages
  // each are too many, although parseConversations accepts up to 500.
  const messages = conversations.flatMap(conversation => conversation.messages)
  if (messages.length > 100 || files.length > 100 || !fitInOneShare(files)) throw new Error('分享附件超过范围')
}

function parseDetails({ note, source_context, created_at, expires_at }: Record<string, unknown>) {
  // An absent detail stays absent in the result, and one that is present but invalid refuses the
  // whole share.
  const details: Partial<ReceivedShareContent> = {}
  if (note !== undefined && !isTextBetween(note, 0, shareLimits.maxNoteLength)) throw new Error('分享留言无效')
  // An empty note is valid but is left out, so a reader of the content only has to ask whether
  // there is a note.
  if (note) details.note = note
  if (source_context !== undefined) details.source_context = parseSourceContext(source_context)
  if (created_at !== undefined) {
    if (!isTimeText(created_at) || created_at.length > 40) throw new Error('分享时间无效')
    details.created_at = created_at
  }
  if (expires_at !== undefined) {
    if (!isShareTimestamp(expires_at)) throw new Error('分享有效期无效')
    // Null passes the check and is kept, so a share that never expires differs from one that gave
    // no expiry.
    details.expires_at = expires_at
  }
  return details
}

function parseSourceContext(context: unknown): SourceContext {
  const { conversation_title, project_name } = fieldsOf(context)
  // A name of nothing but spaces is refused.
  const isName = (value: unknown): value is string => isTextBetween(value, 1, 240) && value.trim() !== ''
  // The project name may be left out, but one that is present and invalid isn't dropped: it falls
  // through to the throw.
  if (isName(conversation_title) && project_name === undefined) return { conversation_title }
  if (isName(conversation_title) && isName(project_name)) return { conversation_title, project_name }
  throw new Error('分享来源信息无效')
}
