import * as v from 'valibot'
import { HttpRefusal } from '../http/http-refusal.ts'
import { digitsIn, textUpTo } from '../http/schemas.ts'
import { sha256 } from '../store/tokens.ts'

/** Where a row stands in its list; higher comes first. A cursor holds one, so it stays valid as the list changes. */
export type Rank = number[]

export interface PageQuery {
  page_size: number
  cursor?: string
}

export interface Page<Item> {
  items: Item[]
  page_size: number
  has_more: boolean
  next_cursor: string | null
}

export const firstPage: PageQuery = { page_size: 50 }
export const pageQuery = { page_size: v.optional(digitsIn(1, 100), '50'), cursor: v.optional(textUpTo(2048)) }
export const searchText = v.optional(v.pipe(v.string(), v.maxLength(200), v.trim()), '')

/** One page of one list, which is named so that another list's cursor is refused. */
export class Pager {
  /** The rank of the last row that the reader has; empty on the first page. */
  readonly after: Rank

  constructor(
    private readonly list: string,
    private readonly query: PageQuery,
  ) {
    this.after = query.cursor === undefined ? [] : this.rankIn(query.cursor)
  }

  /** For `WHERE position < ?`. */
  get below(): number {
    return this.after[0] ?? Number.MAX_SAFE_INTEGER
  }

  /** For `LIMIT ?`: one row more than the page holds tells whether another page follows. */
  get limit(): number {
    return this.query.page_size + 1
  }

  /** From rows that the database has ordered and begun after the cursor. */
  cut<Row>(rows: Row[], rankOf: (row: Row) => Rank): Page<Row> {
    const { page_size } = this.query
    const last = rows.length > page_size ? rows[page_size - 1] : undefined
    const next_cursor = last === undefined ? null : this.cursorAt(rankOf(last))
    return { items: rows.slice(0, page_size), page_size, has_more: next_cursor !== null, next_cursor }
  }

  /** From all rows of a short list, in any order. */
  pick<Row>(rows: Row[], rankOf: (row: Row) => Rank): Page<Row> {
    const rest = rows.filter(row => this.after.length === 0 || compare(rankOf(row), this.after) < 0)
    return this.cut(
      rest.sort((one, other) => compare(rankOf(other), rankOf(one))),
      rankOf,
    )
  }

  cursorAt(rank: Rank): string {
    return Buffer.from([sha256(this.list).slice(0, 12), ...rank].join(':')).toString('base64url')
  }

  private rankIn(cursor: string): Rank {
    const rank = Buffer.from(cursor, 'base64url').toString().split(':').slice(1).map(Number)
    if (rank.length > 0 && rank.every(Number.isSafeInteger) && this.cursorAt(rank) === cursor) return rank
    throw new HttpRefusal(422, 'VIRCONNECT_PAGINATION_CURSOR_INVALID', 'The cursor is not one of this list')
  }
}

export function mapPage<Row, Item>(page: Page<Row>, itemOf: (row: Row) => Item): Page<Item> {
  return { ...page, items: page.items.map(row => itemOf(row)) }
}

export function anyContains(texts: (string | null)[], wanted: string): boolean {
  return texts.some(text => (text ?? '').toLowerCase().includes(wanted.toLowerCase()))
}

function compare(one: Rank, other: Rank): number {
  return one.map((value, index) => value - (other[index] ?? 0)).find(difference => difference !== 0) ?? 0
}
