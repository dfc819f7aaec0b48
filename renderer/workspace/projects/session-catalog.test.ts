/*
 * Runs `SessionCatalog` against a fake desktop that serves numbered sessions in pages. `aCatalog`
 * builds the desktop and a started catalog, with helpers to read, to list the requests sent and to
 * see what a view would get. Reads return nothing to wait for, so the tests let time pass instead:
 * past the 10 ms of an answer, or past the 800 ms for which changes are merged.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { aHomeView, aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { SessionCatalog } from './session-catalog.ts'

const scope = { projectId: 'p1', archived: false, search: '' }
/**
 * Lists are remembered per revision, so each catalog takes a new one and doesn't start with those
 * of an earlier test.
 */
let revision = 0

/** Each result takes 10 ms. */
function aCatalog(sessionCount: number) {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const desk = { refusals: [] as DesktopError[] }
  fake.answerKinds('vrd:workbench', {
    async sidebarSessions({ projectId, archived, search = '', cursor, limit = 0 }) {
      await new Promise(resolve => setTimeout(resolve, 10))
      // A refusal is used up by one request, so the retry after an expired cursor gets its answer.
      if (desk.refusals[0]) throw desk.refusals.shift()
      // The cursor is the index of the next session: after a first read of 5 it is '5'.
      const from = Number(cursor ?? 0)
      const to = Math.min(from + limit, sessionCount)
      const sessions = Array.from({ length: to - from }, (_, index) => aSessionRow({ id: `s${from + index}` }))
      const nextCursor = to < sessionCount ? String(to) : null
      return { ...aHomeView(), sidebarPage: { projectId, archived, search, sessions, nextCursor } }
    },
  })
  const catalog = new SessionCatalog(fake.desktop, ++revision)
  onTestFinished(catalog.start())
  const asked = () => fake.askedKind('vrd:workbench', 'sidebarSessions')
  const read = async (options?: { append?: boolean; force?: boolean }) => {
    catalog.read(scope, options)
    // Long enough for two requests in a row, which some reads need.
    await pass(50)
  }
  return { fake, desk, catalog, asked, read, page: () => catalog.page(scope) }
}

test('a list that is read again keeps its length, with at most 100 sessions to a request', async () => {
  const { catalog, asked, read, page } = aCatalog(300)
  await read()
  for (let more = 0; more < 7; more++) await read({ append: true })
  // Sends nothing, as the list is loaded and not stale. The read after `invalidate` does.
  await read()
  catalog.invalidate()
  await read()
  // 5 and seven times 20 make 145 sessions. Reading them again takes one request for 100 and one
  // for the other 45.
  expect(asked().map(({ limit }) => limit)).toEqual([5, 20, 20, 20, 20, 20, 20, 20, 100, 45])
  expect(page().data?.sessions).toHaveLength(145)
})

test('an expired cursor is no failure, and a failure keeps what was shown', async () => {
  const { desk, asked, read, page } = aCatalog(60)
  await read()
  desk.refusals.push(new DesktopError('SIDEBAR_CURSOR_EXPIRED', '已过期'))
  await read({ append: true })
  // The retry starts over and asks for the 5 shown plus the 20 wanted, hence 25.
  expect(asked().at(-1)).not.toHaveProperty('cursor')
  expect(page().data?.sessions.length).toBe(25)
  expect(page().error).toBe('')

  desk.refusals.push(new DesktopError('BUSY', '稍后再试'))
  // Without `force` nothing would be asked, as the list was read just now.
  await read({ force: true })
  expect(page().data?.sessions.length).toBe(25)
  expect(page().error).toBe('稍后再试')
  expect(page().statusFreshness).toBe('stale')
})

test('a result that met a change is dropped, but a stream of changes does not keep the list empty', async () => {
  const { fake, catalog, page } = aCatalog(3)
  // The change arrives while each read is under way. The first result is dropped and leaves no
  // data; the second is kept, since two in a row are never dropped.
  for (const expected of [undefined, 3]) {
    catalog.read(scope)
    fake.push('vrd:workbench-change')
    await pass(50)
    expect(page().data?.sessions.length).toEqual(expected)
    expect(page().stale).toBe(false)
    await pass(800)
    expect(page().stale).toBe(true)
  }
})

test('three lists are read at a time, and a new search does not wait for the reads of the last', async () => {
  const { catalog, asked } = aCatalog(1)
  for (const search of ['肝', '肝脏']) {
    for (const projectId of ['a', 'b', 'c', 'd', 'e']) catalog.read({ projectId, archived: false, search })
  }
  await pass()
  expect(asked()).toHaveLength(3)
  await pass(100)
  // Three reads for the first search had begun. Its other two were still waiting and are
  // discarded, so all five of the next search follow directly.
  expect(asked().map(({ search }) => search)).toEqual([...Array(3).fill('肝'), ...Array(5).fill('肝脏')])
})

test('the next sidebar of the account starts with these lists, and that of another account without', async () => {
  const { fake, read } = aCatalog(2)
  await read()
  // This one is never started or read, so its data can only come from memory. It is stale, so that
  // a view will ask for it again.
  const remembered = new SessionCatalog(fake.desktop, revision).page(scope)
  expect(remembered).toMatchObject({ stale: true, statusFreshness: 'stale', data: { sessions: [{}, {}] } })
  expect(new SessionCatalog(fake.desktop, ++revision).page(scope).data).toBeUndefined()
})
