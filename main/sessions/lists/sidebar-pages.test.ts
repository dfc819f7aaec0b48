/*
 * Tests the paging of the sidebar against a fake runtime whose pages are plain arrays. One test
 * follows the cursors through rows that arrive late or twice, the other provokes each refusal.
 * Both read two rows at a time through one helper, which also exposes the page reader so that
 * calls can be counted or answers replaced.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SessionRow } from '../../../common/workbench/index.ts'
import { aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type SidebarQuery, SidebarSessionPages } from './sidebar-pages.ts'

/**
 * The time doubles as the id, so an expected order can be written as a string of digits.
 */
const row = (updatedAt: number, pinned = false) => aSessionRow({ id: String(updatedAt), updatedAt, pinned })

function aSidebar(runtimePages: SessionRow[][], head: SessionRow[] = []) {
  const pages = new SidebarSessionPages(newId)
  const readPage = vi.fn<SidebarQuery['readPage']>(async cursor => {
    // The first cursor is null, which `Number` turns into 0, so `next` is 1 and page 0 is served.
    const next = Number(cursor) + 1
    return { rows: runtimePages[next - 1] ?? [], nextCursor: next < runtimePages.length ? String(next) : null }
  })
  // The head is copied because the pages sort the array they get in place.
  const read = (cursor?: string | null, scope = 'project') =>
    pages.read({ scope, limit: 2, cursor: cursor ?? undefined, readHead: async () => [...head], readPage })
  return { read, readPage }
}

test('each session stands once, also one that the runtime lists late, and only the needed pages are read', async () => {
  const { read, readPage } = aSidebar(
    [
      [row(8), row(7), row(6)],
      [row(9), row(1, true), row(5)],
    ],
    [row(1, true)],
  )
  // Row 1 is pinned and leads, followed by 8. Three runtime rows exceed the limit of two, so one
  // page is enough.
  const first = await read()
  expect(readPage.mock.calls.length).toBe(1)
  expect(first.total).toBeUndefined()
  // Now the second page is needed. Row 9 arrives after 8 was shown, so it can only lead the
  // remaining rows: 9, 7, 6, 5. The repeated row 1 is dropped.
  const second = await read(first.nextCursor)
  const third = await read(second.nextCursor)
  expect([first, second, third].flatMap(page => page.sessions.map(({ id }) => id)).join('')).toBe('189765')
  expect(third).toMatchObject({ nextCursor: null, total: 6 })
})

test('a cursor of another query, beyond the rows or ten minutes old is refused, and so is a runtime in a circle', async () => {
  // Expiry is measured with `performance.now()`, so only that clock is faked.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { read, readPage } = aSidebar([[row(3), row(2), row(1)]])
  const { nextCursor } = await read()
  const expired = { code: 'SIDEBAR_CURSOR_EXPIRED' }
  await expect(read(nextCursor, 'other')).rejects.toMatchObject(expired)
  // The appended digit turns offset 2 into 20, beyond the three rows.
  await expect(read(`${nextCursor}0`)).rejects.toMatchObject(expired)
  vi.advanceTimersByTime(600_000)
  await expect(read(nextCursor)).rejects.toMatchObject(expired)
  // Empty pages make the reader go on, and the second `same` reveals the circle.
  readPage.mockResolvedValue({ rows: [], nextCursor: 'same' })
  await expect(read()).rejects.toMatchObject(expired)
})
