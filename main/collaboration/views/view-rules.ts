import {
  type CollaborationMessage,
  type ConversationViewSnapshot,
  forgetRecalledMessages,
} from '../../../common/collaboration/index.ts'

const secretKeys = new Set([
  'access_token',
  'refresh_token',
  'authorization',
  'file_grant_id',
  'download_url',
  'download_path',
  'save_path',
  'content_ticket',
  'dataURL',
  'objectUrl',
])

/** What grants a right is asked of the service again, and what lives only in the page would be dead after a restart. */
export function toTextWithoutSecrets(view: ConversationViewSnapshot): string {
  return JSON.stringify(view, (key, value) => {
    if (key === 'can_unpin') return false
    const livesInPage = typeof value === 'string' && /(url|path)$/i.test(key) && /^(blob|data):/.test(value)
    return secretKeys.has(key) || livesInPage ? undefined : value
  })
}

/** The view with these tombstones for its own, and with nothing left of their messages but who wrote them when. */
export function buryRecalled(
  view: ConversationViewSnapshot,
  tombstones: Map<string, string>,
): ConversationViewSnapshot {
  function bury(message: CollaborationMessage): CollaborationMessage {
    const { message_id, sequence_no, created_at, sender_principal_id } = message
    const recalled_at = tombstones.get(message_id)
    if (recalled_at === undefined) return message
    const blank = { message_type: 'recalled', recalled: true, recalled_at, body: null, object_refs: [] }
    return { message_id, sequence_no, created_at, sender_principal_id, ...blank }
  }
  const { window, metadata } = view
  return {
    ...view,
    window: {
      ...window,
      chunks: window.chunks.map(chunk => ({ ...chunk, items: chunk.items.map(bury) })),
      receipts: window.receipts.map(bury),
      tombstones: [...tombstones],
    },
    metadata: metadata && forgetRecalledMessages(metadata, tombstones),
  }
}
