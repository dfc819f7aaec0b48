import type { Member } from '../conversations/conversations.ts'
import { type PageQuery, Pager } from '../paging.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import { messageJson } from './message-json.ts'

interface MessageQuery extends PageQuery {
  since_sequence?: number
}

/**
 * The newest messages, those before the cursor, or those after `since_sequence`; always the oldest first. Sequence
 * numbers have no gaps, so the ends of a page are worked out without looking at the messages.
 */
export function messagePage(dependencies: MessengerRouteDependencies, reader: Member, query: MessageQuery) {
  const { conversations, messages, readMarks } = dependencies
  const { page_size, since_sequence } = query
  const { latestSequence } = conversations.details(reader.conversation)
  const pager = new Pager(`messages ${reader.conversation.id}`, query)
  const isForward = since_sequence !== undefined
  const last = Math.min(latestSequence, isForward ? since_sequence + page_size : pager.below - 1)
  const skipped = isForward ? Math.min(since_sequence, last) : Math.max(0, last - page_size)
  const older_cursor = skipped > 0 ? pager.cursorAt([skipped + 1]) : null
  return {
    items: messages.after(reader, skipped, last - skipped).map(message => messageJson(dependencies, message)),
    page_size,
    has_more: isForward ? last < latestSequence : skipped > 0,
    next_cursor: isForward ? null : older_cursor,
    older_cursor,
    next_since_sequence: last,
    latest_sequence: latestSequence,
    ...readMarks.of(reader),
  }
}
