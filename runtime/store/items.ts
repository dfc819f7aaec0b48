/*
 * Stores the items of a thread's turns and gives them back in pages. A save writes the row and,
 * once the item is no longer in progress, a transcript line through the rollouts, both in one
 * transaction. Reading measures the rows first and then fetches those that fit; a walk repeats
 * this with the returned cursor until there is none. Items pass through the secret answers on
 * their way into the table, into the transcript and out to a page.
 */
import type { ItemEntry, Page, RuntimeItem } from '../../common/runtime/index.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import type { Database } from './database.ts'
import { byOrdinal, type PageRequest, pageOf, pageSizeOf } from './paging.ts'
import type { RolloutRecord, Rollouts } from './rollouts.ts'
import type { SecretAnswers } from './secret-answers.ts'

/** A page ends early at this size. Its first item always goes, and is small enough for a message by itself. */
const pageLimitBytes = 4 * MiB

interface InTurn {
  threadId: string
  turnId: string
}

type ItemsRequest = PageRequest & { threadId: string; turnId?: string | null }

/** What the client is shown of a thread. */
export class Items {
  constructor(
    private readonly database: Database,
    private readonly rollouts: Rollouts,
    private readonly secrets: SecretAnswers,
  ) {}

  /** An item that is saved again keeps its place. */
  save({ threadId, turnId }: InTurn, item: RuntimeItem): void {
    const message = item.type === 'userMessage' ? item : undefined
    this.database.transaction(() => {
      // The first item of a thread gets ordinal 1, since `max` over no rows is null. A repeated id
      // changes only status and item, so turn, client id and user text stay as first saved. A
      // second item with the same client id but another id still fails on the unique index.
      this.database.run(
        `INSERT INTO thread_items (thread_id, ordinal, turn_id, id, status, client_id, user_text, item)
         SELECT :threadId, coalesce(max(ordinal), 0) + 1, :turnId, :id, :status, :clientId, :userText, :item
         FROM thread_items WHERE thread_id = :threadId
         ON CONFLICT (thread_id, id) DO UPDATE SET status = excluded.status, item = excluded.item`,
        {
          threadId,
          turnId,
          id: item.id,
          status: item.status,
          clientId: message?.clientId ?? null,
          userText: message?.content.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n') ?? null,
          item: this.secrets.itemToText(item),
        },
      )
      // The append joins the open transaction, so the row and the stored transcript offset commit
      // or roll back together.
      if (item.status !== 'inProgress') this.rollouts.append(threadId, [this.transcriptLine(turnId, item)])
    })
  }

  transcriptLine(turnId: string, item: RuntimeItem): RolloutRecord {
    return { type: 'item', payload: { turnId, item: this.secrets.withoutAnswer(item) } }
  }

  interruptOpen({ threadId, turnId }: InTurn): void {
    const open = this.database.all<{ item: string }>(
      `SELECT item FROM thread_items WHERE thread_id = :threadId AND turn_id = :turnId AND status = 'inProgress'`,
      { threadId, turnId },
    )
    // Going through `save` changes the status both in its column and inside the item's text, and
    // gives the item its transcript line.
    for (const { item } of open) this.save({ threadId, turnId }, { ...JSON.parse(item), status: 'interrupted' })
  }

  findUserMessage(threadId: string, clientId: string): { itemId: string; turnId: string } | undefined {
    return this.database.get(
      'SELECT id AS itemId, turn_id AS turnId FROM thread_items WHERE thread_id = :threadId AND client_id = :clientId',
      { threadId, clientId },
    )
  }

  list(request: ItemsRequest): Page<ItemEntry> {
    const { threadId, turnId } = request
    const { sql, values } = byOrdinal(request, 'asc')
    const from = `FROM thread_items WHERE thread_id = :threadId ${turnId ? 'AND turn_id = :turnId' : ''} AND ${sql}`
    const scope = { threadId, ...(turnId ? { turnId } : {}), ...values }
    // Sizes first: a hundred screenshots must not be read only to send two of them.
    const sizes = this.database.all<{ ordinal: number; bytes: number }>(
      `SELECT ordinal, octet_length(item) AS bytes ${from}`,
      scope,
    )
    // With 26 rows of 1 MiB and a limit of 25, the fifth passes 4 MiB, so four are given and the
    // cursor is the fourth's ordinal.
    const page = pageOf(sizes, Math.min(pageSizeOf(request), countWithinLimit(sizes)), row => row.ordinal)
    const rows = this.database.all<{ turnId: string; item: string }>(`SELECT turn_id AS turnId, item ${from}`, {
      ...scope,
      after: justBefore(page.data, request) ?? scope.after,
      rows: page.data.length,
    })
    return {
      data: rows.map(row => ({ turnId: row.turnId, item: this.secrets.itemFromText(row.item) })),
      nextCursor: page.nextCursor,
    }
  }

  /** Read a page at a time, as far as they are asked for. */
  *walk(threadId: string, turnId?: string, sortDirection: 'asc' | 'desc' = 'asc'): Generator<RuntimeItem> {
    let cursor: string | null = null
    do {
      // The page size is capped, so `Infinity` means the largest page, not the whole thread.
      const page = this.list({ threadId, turnId, sortDirection, cursor, limit: Infinity })
      for (const { item } of page.data) yield item
      cursor = page.nextCursor
    } while (cursor)
  }
}

function countWithinLimit(sizes: { bytes: number }[]): number {
  let totalBytes = 0
  const firstBeyond = sizes.findIndex(({ bytes }) => {
    totalBytes += bytes
    return totalBytes > pageLimitBytes
  })
  // The index of the first row beyond the limit equals the number of rows before it.
  return firstBeyond === -1 ? sizes.length : Math.max(firstBeyond, 1)
}

/** Another process may add items between the two reads, which would shift a page that begins at the newest. */
function justBefore([first]: { ordinal: number }[], { sortDirection }: PageRequest): number | undefined {
  // A page that begins at 7 is read again from `> 6` ascending or `< 8` descending. A missing
  // direction counts as ascending, as in `list`.
  return first && first.ordinal + (sortDirection === 'desc' ? 1 : -1)
}
