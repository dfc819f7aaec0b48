import type { Page } from '../../common/runtime/index.ts'
import { RpcError } from '../wire/rpc-error.ts'

const defaultPageSize = 25
const largestPageSize = 100

export interface PageRequest {
  limit?: number | null
  cursor?: string | null
  sortDirection?: 'asc' | 'desc' | null
}

export const pageSizeOf = ({ limit }: PageRequest): number => Math.min(limit ?? defaultPageSize, largestPageSize)

/** A cursor is the position of the last entry that was given, not a count, so it stays valid while rows are added. */
export function positionOf(cursor: string): number {
  if (!/^\d{1,15}$/.test(cursor)) throw new RpcError(`invalid cursor: ${cursor}`)
  return Number(cursor)
}

/** The end of a query over rows with an `ordinal`. It reads one row more than the page, to know whether more follow. */
export function byOrdinal(request: PageRequest, defaultDirection: 'asc' | 'desc') {
  const isAscending = (request.sortDirection ?? defaultDirection) === 'asc'
  const start = isAscending ? 0 : Number.MAX_SAFE_INTEGER
  return {
    sql: `ordinal ${isAscending ? '>' : '<'} :after ORDER BY ordinal ${isAscending ? 'ASC' : 'DESC'} LIMIT :rows`,
    values: { after: request.cursor ? positionOf(request.cursor) : start, rows: pageSizeOf(request) + 1 },
  }
}

export function pageOf<Row>(rows: Row[], size: number, cursorOf: (row: Row) => string | number): Page<Row> {
  const data = rows.slice(0, size)
  const last = data.at(-1)
  return { data, nextCursor: last !== undefined && rows.length > size ? String(cursorOf(last)) : null }
}

export function mapPage<From, To>({ data, nextCursor }: Page<From>, convert: (entry: From) => To): Page<To> {
  return { data: data.map(convert), nextCursor }
}
