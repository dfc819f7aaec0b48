/*
 * Turns a conversation's message history into pages of file entries for a gallery. A source starts
 * with messages already held, then fetches older or newer ones through a single `load`, which
 * moves two private positions: a cursor going back and a sequence number going forward. Loads must
 * not overlap, since they share those positions, and `load` belongs to a direction whose `before`,
 * `after` or last `more` was true.
 */
import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { type CollaborationFileEntry, messageFileEntries } from '../history/file-entries.ts'
import type { MessageWindow } from '../history/message-window.ts'
import { CollaborationApi, type MessageQuery } from '../service/collaboration-api.ts'

export type Direction = 'before' | 'after'

/** What a gallery pages through. */
export interface GallerySource {
  scope: string
  /** Those loaded so far, oldest first. */
  items: CollaborationFileEntry[]
  /** Whether a page may exist in that direction, and otherwise why it can't be had. */
  before: boolean
  after: boolean
  beforeBlocked?: string
  afterBlocked?: string
  /** Without it, news of later messages is ignored. */
  latestSequence?: number
  load(
    direction: Direction,
    signal: AbortSignal,
  ): Promise<{ items: CollaborationFileEntry[]; more: boolean; blocked?: string }>
}

/** Begins with the messages around the opened one that the window holds without a gap. */
export function conversationImageSource(
  { kind, id }: ConversationRef,
  scope: string,
  opened: CollaborationMessage,
  history: Pick<MessageWindow, 'items' | 'olderCursor'> | undefined,
): GallerySource {
  const held = history?.items ?? []
  const run = runAround(held, opened)
  const [first = opened] = run
  // The window's cursor continues from its first message, so it fits only when the run reaches
  // back that far. Behind a gap it would skip the messages in between, hence null.
  let cursor = (first === held[0] && history?.olderCursor) || null
  let newest = (run.at(-1) ?? opened).sequence_no

  const readPage = (query: MessageQuery, signal: AbortSignal) =>
    kind === 'direct'
      ? CollaborationApi.directMessages(id, query, signal)
      : CollaborationApi.researchGroupMessages(id, { ...query, sequencePage: true }, signal)

  async function load(direction: Direction, signal: AbortSignal) {
    const page = await readPage(direction === 'before' ? { cursor } : { sinceSequence: newest }, signal)
    const from = direction === 'before' ? cursor : newest
    if (direction === 'before') cursor = page.older_cursor ?? null
    else newest = page.next_since_sequence ?? newest
    const more = direction === 'before' ? cursor !== null : page.has_more || newest < (page.latest_sequence ?? 0)
    // A page that promises more but leaves its position unchanged would be requested again with
    // the same query, so it fails here.
    if (more && from === (direction === 'before' ? cursor : newest)) throw new Error('图片分页没有前进，请重试。')
    return { more, items: page.items.toSorted((a, b) => a.sequence_no - b.sequence_no).flatMap(messageFileEntries) }
  }

  // With no cursor, a first message numbered above 1 has predecessors that cannot be fetched from
  // here.
  const hasGapBefore = !cursor && first.sequence_no > 1
  return {
    scope,
    items: run.flatMap(messageFileEntries),
    before: cursor !== null,
    after: true,
    beforeBlocked: hasGapBefore ? '这段历史缺少向前分页位置，请从消息列表加载更早消息后打开。' : undefined,
    latestSequence: (held.at(-1) ?? opened).sequence_no,
    load,
  }
}

function runAround(messages: CollaborationMessage[], opened: CollaborationMessage): CollaborationMessage[] {
  const place = messages.findIndex(message => message.message_id === opened.message_id)
  if (place < 0) return [opened]
  // Keeps messages whose distance in sequence equals their distance in the list. With 1, 2, 8, 9,
  // 20 and 9 opened at index 3, message 8 gives -1 and -1 and stays, while 2 gives -7 and -2 and
  // goes. The list must be in ascending order.
  return messages.filter((message, index) => message.sequence_no - opened.sequence_no === index - place)
}
