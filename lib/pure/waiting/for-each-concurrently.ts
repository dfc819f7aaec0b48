/**
 * Works on at most `limit` items at a time, in their order. After a failure no further item is begun, and the first
 * failure is thrown only when those under way have ended, so nothing goes on behind the caller's back.
 */
export async function forEachConcurrently<Item>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  const failures: unknown[] = []
  const remaining = items.values()
  async function workThrough(): Promise<void> {
    for (const item of remaining) {
      if (failures.length > 0) return
      await work(item).catch(error => failures.push(error))
    }
  }
  await Promise.all(Array.from({ length: limit }, workThrough))
  if (failures.length > 0) throw failures[0]
}
