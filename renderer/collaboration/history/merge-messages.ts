/*
 * Merges message lists by id and blanks recalled messages, without changing the arrays or messages
 * passed in. Merging and recalling return the list they were given when the outcome holds the same
 * objects in the same order, so callers can detect a change by identity alone.
 */
import { type CollaborationMessage, isRecalled } from '../../../common/collaboration/index.ts'

/** Returns `base` itself when nothing changed, and keeps the object of every message that didn't. A recall always wins. */
export function mergeMessages(base: CollaborationMessage[], incoming: CollaborationMessage[]): CollaborationMessage[] {
  // The list comes back untouched here, so sorting and removal of duplicate ids happen only when
  // something is incoming.
  if (incoming.length === 0) return base
  const byId = new Map(base.map(message => [message.message_id, message]))
  for (const message of incoming) {
    const held = byId.get(message.message_id)
    if (!held || replaces(message, held)) byId.set(message.message_id, message)
  }
  // Equal sequence numbers fall back to the id, so the order doesn't depend on which copy arrived
  // first.
  const merged = [...byId.values()].sort(
    (a, b) => a.sequence_no - b.sequence_no || (a.message_id < b.message_id ? -1 : 1),
  )
  return isSameList(merged, base) ? base : merged
}

function replaces(message: CollaborationMessage, held: CollaborationMessage): boolean {
  if (message === held || (isRecalled(held) && !isRecalled(message))) return false
  // Compares serialized text, so the same fields in another key order count as a change.
  return JSON.stringify(message) !== JSON.stringify(held)
}

export function isSameList(one: CollaborationMessage[], other: CollaborationMessage[]): boolean {
  return one.length === other.length && one.every((message, index) => message === other[index])
}

export function applyRecall(
  list: CollaborationMessage[],
  messageId: string,
  recalledAt: string,
): CollaborationMessage[] {
  const recalled = list.map(message => (message.message_id === messageId ? blank(message, recalledAt) : message))
  return isSameList(recalled, list) ? list : recalled
}

export function blank(message: CollaborationMessage, recalledAt: string): CollaborationMessage {
  // A message that is already blank keeps its identity and its first recall time.
  if (message.recalled && message.message_type === 'recalled') return message
  // The named fields are taken out so that `rest` can't carry content, a quote or a path into the
  // blank copy.
  const { composition, object_ref_actions, forwarded_from, reply_to_message_id, ...withPaths } = message
  const { content_path, preview_path, download_path, save_path, ...rest } = withPaths
  return {
    ...rest,
    message_type: 'recalled',
    recalled: true,
    recalled_at: recalledAt,
    body: null,
    object_ref: null,
    object_refs: [],
    file_name: null,
    media_type: null,
    size_bytes: null,
    file_grant_id: null,
    share_delivery_id: null,
  }
}
