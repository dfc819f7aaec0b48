import type { Page } from '../../common/runtime/index.ts'

/** The pages of one of the runtime's lists. It fails for a cursor that comes round again, as such a list never ends. */
export async function* runtimePages<Entry>(
  readPage: (cursor: string | null) => Promise<Page<Entry>>,
  repeatedCursor: () => Error,
): AsyncGenerator<Entry[]> {
  const seen = new Set<string>()
  let cursor: string | null = null
  do {
    const page: Page<Entry> = await readPage(cursor)
    yield page.data
    cursor = page.nextCursor
    if (cursor && seen.has(cursor)) throw repeatedCursor()
    if (cursor) seen.add(cursor)
  } while (cursor)
}
