export interface Page<Item> {
  items: Item[]
  next_cursor: string | null
}

/** Stands for "from the newest" where a query takes a cursor. */
export const newest = Number.MAX_SAFE_INTEGER

/** `rows` were asked for with a limit of one more than the page holds. */
export function pageOf<Item>(rows: { seq: number; record: string }[], size: number): Page<Item> {
  return {
    items: rows.slice(0, size).map(({ record }) => JSON.parse(record)),
    next_cursor: rows.length > size ? String(rows[size - 1]?.seq) : null,
  }
}
