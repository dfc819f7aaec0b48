import { DesktopError } from '../../../common/errors/index.ts'
import type { SessionRow, SidebarPage } from '../../../common/workbench/index.ts'
import { newestFirst } from './thread-row.ts'

const lifetimeMs = 600_000
const maxSets = 256

export interface SidebarQuery {
  /** A cursor serves only the query for which it was made. */
  scope: string
  limit: number
  cursor?: string
  /** The rows that the runtime doesn't list, or would list too late. */
  readHead(): Promise<SessionRow[]>
  readPage(cursor: string | null): Promise<{ rows: SessionRow[]; nextCursor: string | null }>
}

interface PageSet {
  id: string
  scope: string
  /** On the monotonic clock. */
  expires: number
  rows: SessionRow[]
  runtimeCursors: string[]
  runtimeRowCount: number
  done: boolean
}

const expired = () => new DesktopError('SIDEBAR_CURSOR_EXPIRED', '会话列表已更新，请重新读取。')

/** Keeps the rows behind a cursor, so that a session that moves meanwhile is neither repeated nor skipped. */
export class SidebarSessionPages {
  private readonly sets = new Map<string, PageSet>()

  constructor(private readonly newId: () => string) {}

  async read(query: SidebarQuery): Promise<Pick<SidebarPage, 'sessions' | 'nextCursor' | 'total'>> {
    const [set, offset] = query.cursor ? this.find(query.cursor, query.scope) : [await this.create(query), 0]
    while (!set.done && set.runtimeRowCount <= offset + query.limit) await extend(set, query, offset)
    const end = Math.min(offset + query.limit, set.rows.length)
    const hasMore = !set.done || end < set.rows.length
    if (hasMore) this.keep(set)
    return {
      sessions: set.rows.slice(offset, end),
      nextCursor: hasMore ? `${set.id}:${end}` : null,
      ...(set.done && { total: set.rows.length }),
    }
  }

  private find(cursor: string, scope: string): [PageSet, number] {
    const [, id = '', offset] = /^([^:]+):(\d+)$/.exec(cursor) ?? []
    const set = this.sets.get(id)
    if (set?.scope !== scope || set.expires <= performance.now()) throw expired()
    if (Number(offset) > set.rows.length) throw expired()
    return [set, Number(offset)]
  }

  private async create({ scope, readHead }: SidebarQuery): Promise<PageSet> {
    const rows = (await readHead()).sort(displayOrder)
    const id = this.newId()
    const expires = performance.now() + lifetimeMs
    return { id, scope, expires, rows, runtimeCursors: [], runtimeRowCount: 0, done: false }
  }

  /** Only a set with a cursor is ever asked for again. */
  private keep(set: PageSet): void {
    const now = performance.now()
    this.sets.set(set.id, set)
    for (const old of this.sets.values()) {
      if (old.expires <= now || this.sets.size > maxSets) this.sets.delete(old.id)
    }
  }
}

async function extend(set: PageSet, { readPage }: SidebarQuery, shownCount: number): Promise<void> {
  const { rows, nextCursor } = await readPage(set.runtimeCursors.at(-1) ?? null)
  if (nextCursor && set.runtimeCursors.includes(nextCursor)) throw expired()
  if (nextCursor) set.runtimeCursors.push(nextCursor)
  set.done = !nextCursor
  const seen = new Set(set.rows.map(({ id }) => id))
  const added = rows.filter(({ id }) => !seen.has(id))
  set.runtimeRowCount += added.length
  // A row that was sorted in among those already shown would never be seen, and push one of them out again.
  set.rows = [...set.rows.slice(0, shownCount), ...[...set.rows.slice(shownCount), ...added].sort(displayOrder)]
}

function displayOrder(a: SessionRow, b: SessionRow): number {
  const pinnedFirst = Number(b.pinned ?? false) - Number(a.pinned ?? false)
  return pinnedFirst || newestFirst(a, b) || (a.id < b.id ? -1 : 1)
}
