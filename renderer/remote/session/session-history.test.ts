/*
 * Runs the session's history and refresh against a scripted service, with `pass` driving the
 * repeated reads. The paging tests share `aLongSession`, whose returned `session` object is
 * changed between passes to let the conversation grow or its older pages fail. The other tests
 * cover answers that bring no messages, and which session a project opens.
 */
import { expect, test, vi } from 'vitest'
import { refusal } from '../../account/scripted-service.fixture.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aWorkspace } from '../cloud.fixture.ts'
import { aCloudView, aRead, messages, target } from './session.fixture.ts'

const { signal } = new AbortController()

/** A session whose pages hold ten messages. A cursor is the number of its page's last one. */
async function aLongSession(length: number) {
  const page = await aCloudView()
  const session = { length, hasOlderPages: true }
  page.fake.answer('vrd:business-request', ({ path }) => {
    if (path.endsWith('/workspace')) return aReply(aWorkspace())
    const cursor = /cursor=(\d+)/.exec(path)?.[1]
    // With older pages switched off, only reads without a cursor still succeed.
    if (cursor && !session.hasOlderPages) return aReply({ state: 'stopped' })
    const last = Number(cursor ?? session.length)
    // For a length of 30 the pages are 21–30 with cursor '20', 11–20 with cursor '10', and 1–10
    // with null.
    return aReply(
      aRead({ items: messages(Math.max(1, last - 9), last), next_cursor: last > 10 ? `${last - 10}` : null }),
    )
  })
  // Reopened after the answer above is in place, so that the view reads the long session.
  const view = await page.reopen()
  const { history } = view.state.open
  // Takes the cursor at the time of the call, so repeated calls go further back.
  const loadOlder = () => history.load(history.state.cursor ?? '', signal)
  return { session, view, history, loadOlder }
}

test.each([
  ['a few', 4],
  ['exactly a page of', 10],
  ['several pages of', 35],
])('with older history loaded, %s new messages leave no gap', async (_case, added) => {
  // Messages 11–30 are held after one older page. With 4 more, the newest page 25–34 overlaps
  // them. With 10 more it is 31–40 and only touches them, and with 35 more it is 56–65, so pages
  // between must be read as well.
  const { session, history, loadOlder } = await aLongSession(30)
  await loadOlder()
  session.length += added
  await pass(2000)
  expect(history.state.items).toEqual(messages(11, 30 + added))
  await loadOlder()
  expect(history.state).toEqual({ items: messages(1, 30 + added), cursor: null })
})

test('a gap that can’t be read isn’t hidden: the history begins anew', async () => {
  const { session, history, loadOlder } = await aLongSession(30)
  await loadOlder()
  // The newest page is now 51–60 and the held messages end at 30. As nothing between can be read,
  // the held ones are given up for that page.
  Object.assign(session, { length: 60, hasOlderPages: false })
  await pass(2000)
  expect(history.state).toEqual({ items: messages(51, 60), cursor: '50' })
})

test('a search whose pages are cut elsewhere adds them in order, and doesn’t take back what is loaded', async () => {
  const { session, view, history, loadOlder } = await aLongSession(40)
  const onOlder = vi.fn()
  view.notices.on('older', onOlder)
  await loadOlder()
  // Three new messages shift the search's pages to 34–43, 24–33, 14–23 and so on, while the loaded
  // history begins at 21. Messages 41–43 stay out of the history, since the search adds only what
  // is older.
  session.length = 43
  const found = []
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const page = await history.search('第 2 条', cursor, signal)
    found.push(...page.matches)
    expect(history.state.items).toEqual(expect.arrayContaining(messages(21, 40)))
    cursor = page.nextCursor
  }
  // An array must also match in length here, so the hit is found exactly once.
  expect(found).toMatchObject([{ id: 't:2' }])
  expect(history.state).toEqual({ items: messages(1, 40), cursor: null })
  // Only reading upwards ends the following of new messages.
  expect(onOlder).toHaveBeenCalledOnce()
})

test.each([
  ['a page that isn’t ready', { state: 'ready' }, ''],
  ['an unavailable one', aRead({ unavailable: true }), '当前会话暂时无法加载，已保留页面内容，请稍后重试。'],
  ['a failure', refusal(502), '连接暂时不可用，已保留输入，请稍后重试。'],
])('after %s the messages stay, and the next pass reads again', async (_case, answer, error) => {
  const { view, answers } = await aCloudView({ snapshot: { items: messages(1, 2) } })
  const { history, refresh } = view.state.open
  answers['GET /sessions/s1'] = answer
  await pass(2000)
  expect(history.state.items.length).toBe(2)
  expect(refresh.state.error).toEqual(error)
  // A good answer must bring the new message and clear the error as well.
  answers['GET /sessions/s1'] = aRead({ items: messages(1, 3) })
  await pass(2000)
  expect(history.state.items.length).toBe(3)
  expect(refresh.state.error).toBe('')
})

test('a project alone opens its newest session that isn’t archived', async () => {
  const session = { project_id: 'p1', title: '', archived: false }
  const sessions = [
    { ...session, id: 'older', updated_at: 1 },
    { ...session, id: 's1', updated_at: 2 },
    { ...session, id: 'archived', updated_at: 3, archived: true },
    { ...session, id: 'elsewhere', updated_at: 4, project_id: 'p2' },
  ]
  const shown = { ...target, sessionId: undefined }
  const { moves } = await aCloudView({ shown, answers: { 'GET /workspace': aWorkspace({ sessions }) } })
  // 'archived' and 'elsewhere' are newer than 's1', so picking by time alone would fail.
  expect(moves).toEqual([target])
})
