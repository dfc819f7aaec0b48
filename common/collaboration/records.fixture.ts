/*
 * Builds messages, conversation views and change pages for tests from fixed defaults that the
 * caller can override. A view wraps its messages in a single chunk.
 */
import type { BusinessChange, BusinessChangePage } from '../account/index.ts'
import type { ConversationViewSnapshot } from './conversation-view.ts'
import type { CollaborationMessage } from './message.ts'

/** Its id is `m` and its sequence. */
export function aMessage(sequence: number, more: Partial<CollaborationMessage> = {}): CollaborationMessage {
  return {
    message_id: `m${sequence}`,
    sequence_no: sequence,
    sender_principal_id: 'anna',
    created_at: '2026-03-12T08:00:00.000Z',
    message_type: 'text',
    body: `text ${sequence}`,
    ...more,
  }
}

export function aView(
  id: string,
  items: CollaborationMessage[] = [aMessage(1)],
  more: Partial<ConversationViewSnapshot> = {},
): ConversationViewSnapshot {
  // The last item counts, not the highest sequence: items 1 and 3 give a `covered` of 3, an empty
  // list gives undefined.
  const end = { covered: items.at(-1)?.sequence_no, hasNewer: false, catchingUp: false }
  const window = { version: 1 as const, chunks: [{ items, older: null }], receipts: [], ...end, tombstones: [] }
  // The spread is shallow: a `window` in `more` replaces the whole window, and `items` then has no
  // effect.
  return { version: 1, kind: 'direct', id, at: 1, window, reading: { top: 0, following: true }, ...more }
}

export function aChangePage(...changes: Partial<BusinessChange>[]): BusinessChangePage {
  const usual = { event_id: 'e', entity_type: 'direct', entity_id: 'a', revision: '1', change_kind: 'updated' }
  // Two changes without an `event_id` both get `e`, so a test that needs distinct events must name
  // them.
  const items = changes.map(change => ({ ...usual, ...change }) as BusinessChange)
  return { schema_version: 'vrd.business-changes/v1', reset_required: false, has_more: false, next_cursor: 'c', items }
}
