/*
 * Turns a thread's stored history into pages of display items, read by requests to the runtime.
 * Entries are asked for newest first, and each page is then turned round to run oldest first.
 * Where a reader can't take a page, readFittingPage asks again from the same cursor with half the
 * limit, so nothing is cut off between two pages.
 */
import { join } from 'node:path'
import type { DisplayItem, TurnTiming } from '../../../common/conversation/index.ts'
import type { ItemEntry, RuntimeThread, RuntimeTurn } from '../../../common/runtime/index.ts'
import { displayItem, hideInternalControlMessages, mergeTurnTiming, parseUserContent } from '../../agent/index.ts'
import type { SessionContext } from '../../sessions/index.ts'

export interface ThreadPage {
  /** Oldest first. */
  items: DisplayItem[]
  nextCursor: string | null
  /**
   * The thread's newest turn even on an older page, and unset for a thread without turns.
   */
  newestTurn?: RuntimeTurn
  turnTimings: Record<string, TurnTiming>
}

interface PageOptions {
  cursor?: string | null
  itemLimit?: number
  turnLimit?: number
}

/** Reads a thread's stored history without opening it. */
export async function readThreadPage(
  context: SessionContext,
  threadId: string,
  { cursor, itemLimit, turnLimit = 50 }: PageOptions,
): Promise<ThreadPage> {
  // The turns come first: a turn that is seen to have ended then has all its items on the page.
  const turns = await newestTurns(context, threadId, turnLimit)
  const page = await context.request('thread/items/list', { threadId, limit: itemLimit, cursor, sortDirection: 'desc' })
  const items = page.data.toReversed().map(entry => itemOf(context, threadId, entry))
  return {
    items: hideInternalControlMessages(items, context.data.userMessages[threadId]),
    nextCursor: page.nextCursor ?? null,
    newestTurn: turns[0],
    turnTimings: Object.fromEntries(turns.map(turn => [turn.id, mergeTurnTiming(turn)])),
  }
}

/** What is too much for the reader has to come with the next page, since that begins where this one ends. */
export async function readFittingPage(
  context: SessionContext,
  threadId: string,
  { cursor, itemLimit = 40 }: PageOptions,
  fits: (items: DisplayItem[]) => boolean,
): Promise<ThreadPage> {
  const page = await readThreadPage(context, threadId, { cursor, itemLimit })
  // A limit of 40 goes to 20, 10, 5, 3, 2 and 1. At 1 the page is returned even if it does not
  // fit, which ends the recursion.
  if (itemLimit === 1 || fits(page.items)) return page
  return readFittingPage(context, threadId, { cursor, itemLimit: Math.ceil(itemLimit / 2) }, fits)
}

export async function newestTurns(context: SessionContext, threadId: string, limit = 1): Promise<RuntimeTurn[]> {
  return (
    await context.request('thread/turns/list', { threadId, limit, sortDirection: 'desc', itemsView: 'notLoaded' })
  ).data
}

export function storedStatus(thread: RuntimeThread | undefined, newestTurn: RuntimeTurn | undefined): string {
  // An active thread counts as running whatever its newest turn says, and one without turns is
  // idle.
  return thread?.status.type === 'active' ? 'running' : (newestTurn?.status ?? 'idle')
}

function itemOf({ data, home }: SessionContext, threadId: string, { turnId, item }: ItemEntry): DisplayItem {
  // The turn id in front keeps items of different turns apart if their own ids repeat.
  const shown = displayItem({ ...item, id: `${turnId}:${item.id}` })
  if (item.type !== 'userMessage') return shown
  const stored = data.userMessages[threadId]?.[item.clientId ?? '']
  const { text, attachments } = parseUserContent(item.content, join(home, 'attachments'), stored)
  return { ...shown, text, ...(attachments.length > 0 && { attachments }) }
}
