/*
 * Makes runtime records with complete default fields, so that a test names just what matters to
 * it, and cuts lists into pages. Threads, turns and items get random ids unless one is given, and
 * given fields are spread last over the defaults. `anExchange` combines the turn and item makers.
 */
import { randomUUID } from 'node:crypto'
import type {
  ItemFields,
  ItemType,
  Page,
  RuntimeItem,
  RuntimeThread,
  RuntimeTurn,
} from '../../../common/runtime/index.ts'

export type StoredThread = RuntimeThread & { turns: RuntimeTurn[] }

/**
 * Fixed, so that records do not depend on the clock.
 */
const someSecond = 1_700_000_000

export function aRuntimeThread(given: Partial<RuntimeThread> = {}): StoredThread {
  const id = given.id ?? randomUUID()
  return {
    id,
    sessionId: id,
    projectId: null,
    cwd: '',
    path: '',
    name: '',
    preview: '',
    createdAt: someSecond,
    updatedAt: someSecond,
    archived: false,
    status: { type: 'idle', activeFlags: [] },
    activeTurnId: null,
    parentThreadId: null,
    forkedFromId: null,
    ephemeral: false,
    historyMode: 'paginated',
    source: 'appServer',
    model: null,
    reasoningEffort: null,
    turns: [],
    ...given,
  }
}

export function aRuntimeTurn(given: Partial<RuntimeTurn> = {}): RuntimeTurn {
  const { status = 'completed' } = given
  // The end has to agree with the status: a turn in progress has no completion time or duration,
  // and others last one second.
  const end =
    status === 'inProgress'
      ? { completedAt: null, durationMs: null }
      : { completedAt: someSecond + 1, durationMs: 1000 }
  return { id: randomUUID(), status, startedAt: someSecond, ...end, rootTurnId: null, items: [], error: null, ...given }
}

export function aRuntimeItem<Type extends ItemType>(
  type: Type,
  fields: ItemFields[Type] & Partial<Pick<RuntimeItem, 'id' | 'status'>>,
) {
  return { id: randomUUID(), type, status: 'completed', ...fields } as RuntimeItem
}

/** A finished turn of one question and its answer. The question's text is also its client message id. */
export function anExchange(question: string): RuntimeTurn {
  return aRuntimeTurn({
    items: [
      aRuntimeItem('userMessage', { clientId: question, content: [{ type: 'text', text: question }] }),
      aRuntimeItem('agentMessage', { text: `Re: ${question}`, phase: 'final_answer' }),
    ],
  })
}

interface Paging {
  limit?: number | null
  cursor?: string | null
  sortDirection?: 'asc' | 'desc' | null
}

/**
 * The cursor is the index of the next entry, written as a string. With 250 entries and no limit,
 * the pages start at 0, 100 and 200, and the last has a null cursor because 300 is past the end.
 * Reversal happens before slicing, so in descending order the index counts from the newest entry.
 * The reversed list is a copy, which leaves the caller's order alone.
 */
export function pageOf<Entry>(entries: Entry[], { limit, cursor, sortDirection }: Paging): Page<Entry> {
  const start = Number(cursor ?? 0)
  const end = start + (limit ?? 100)
  const sorted = sortDirection === 'desc' ? entries.toReversed() : entries
  return { data: sorted.slice(start, end), nextCursor: end < entries.length ? String(end) : null }
}
