/*
 * Drives MessengerStore and DirectInboxStore against a fake service and checks what they ask for
 * and what they keep. The tests change the status of the answers or raise a window event, let time
 * pass, and then look at the requested cursors or at the state. The fake builds its cursors from
 * the search text, so a cursor shows which list it belongs to. A test that expects a recovery has
 * to set the status back to 200 before the retry can come.
 */
import { expect, onTestFinished, test } from 'vitest'
import { raiseWindowEvent } from '../../base/index.ts'
import { aReply, pass } from '../../base/page.fixture.ts'
import { DirectInboxStore } from '../direct/direct-inbox-store.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { MessengerStore } from './messenger-store.ts'

/** Every list has further pages. The conversations that are given lie on one of them. */
async function aMessenger(friends: object[] = [], laterConversations: object[] = []) {
  // Handed to aReply with each answer and returned to the test, which changes the status in place
  // between two requests.
  const service = { status: 200 }
  const { fake } = await aMessengerPage(({ path }) => {
    const query = new URLSearchParams(path.split('?')[1]).get('query')
    // Requests with updated_after get has_more false, so the reading of changes ends after one
    // page while the ordinary lists can always go on.
    const page = { has_more: !path.includes('updated_after'), next_cursor: `after ${query}`, watermark: 'now' }
    const bootstrap = { principal: { id: 'anna' }, friends, friend_page: page, conversation_page: page }
    // The given conversations are answered to a request that carries a query. A plain list stays
    // empty, which is how a conversation can exist without being listed.
    const items = query && path.includes('/direct-conversations') ? laterConversations : []
    return aReply(path.endsWith('/bootstrap') ? bootstrap : { items, ...page }, service)
  })
  fake.answer('vrd:business-draft', () => undefined)
  const messenger = new MessengerStore({ revision: 1, translate: (name, ..._) => name, clearRouteRequest() {} })
  for (const end of [messenger.start(), messenger.direct.watch(), messenger.groups.watch()]) onTestFinished(end)
  await pass()

  /** Returns the cursors that the service was asked for. */
  async function loadMore(): Promise<string[]> {
    // The fake keeps all requests, so the count taken here lets the slice below hold just those
    // that this call caused.
    const before = fake.asked('vrd:business-request').length
    await Promise.all([messenger.direct.loadMoreConversations(), messenger.groups.loadMoreGroups()])
    const asked = fake.asked('vrd:business-request').slice(before)
    return asked.flatMap(({ path }) => new URLSearchParams(path.split('?')[1]).getAll('cursor'))
  }
  const bootstraps = () => fake.asked('vrd:business-request').filter(({ path }) => path.endsWith('/bootstrap')).length
  return { service, messenger, loadMore, bootstraps }
}

test('a failed search is repeated, and until then no further page of the old lists is asked for', async () => {
  const { service, messenger, loadMore } = await aMessenger()
  // The two calls ask with three cursors. Without a search the query is null, which the template
  // string turns into 'after null'.
  expect(await loadMore()).toEqual(Array(3).fill('after null'))
  service.status = 503
  messenger.setSearch('肝')
  await pass(1000)
  // The lists on show still belong to the old search. Asking with 'after null' now would mix its
  // pages into the results for the new text.
  expect(await loadMore()).toEqual([])
  service.status = 200
  await pass(20_000)
  expect(await loadMore()).toEqual(Array(3).fill('after 肝'))
})

test('the retry of a notice also asks again for a further page that failed', async () => {
  const { service, messenger, loadMore } = await aMessenger()
  const failures = () => [messenger.direct.state.searchFailure, messenger.groups.state.moreFailure].filter(Boolean)
  service.status = 503
  await loadMore()
  service.status = 200
  await pass(20_000)
  // Both failures outlast 20 seconds with a service that answers again, so it is the event below
  // that clears them.
  expect(failures()).toHaveLength(2)
  raiseWindowEvent('vrd:collaboration-retry')
  await pass()
  expect(failures()).toEqual([])
})

test('the retry of a notice repeats a reload that failed, rather than asking for a further page', async () => {
  const { service, messenger, bootstraps } = await aMessenger()
  service.status = 503
  await messenger.direct.reloadInbox()
  service.status = 200
  // Counted after the failed reload, so the difference of one comes from the retry alone.
  const before = bootstraps()
  raiseWindowEvent('vrd:collaboration-retry')
  await pass()
  expect(messenger.direct.state.searchFailure).toBeUndefined()
  expect(bootstraps()).toBe(before + 1)
})

test('a friend is opened with the messages of a conversation that the list doesn’t hold yet', async () => {
  // The conversation names the same friendship_id as the friend. That is the link by which the
  // thread is found, since the bootstrap lists no conversations.
  const friend = { friendship_id: 'f', principal_id: 'p', display_name: '周晴' }
  const peer = { friendship_id: 'f', peer_principal_id: 'p', peer_display_name: '周晴' }
  const { messenger } = await aMessenger([friend], [{ thread_id: 't', updated_at: '', ...peer }])
  await messenger.selectInboxEntry('direct', 'f')
  expect(messenger.state.threadId).toBe('t')
})

test('a search that is refused takes what the reader may no longer see', async () => {
  const { service, messenger } = await aMessenger()
  service.status = 403
  messenger.setSearch('肝')
  // With 403 the model goes, unlike with the 503 of the tests above, after which further pages
  // could still be loaded.
  await pass(20_000)
  expect(messenger.direct.state.model).toBeUndefined()
})

/** The cursors that the conversations are asked for within a second, once all of them may have changed. */
async function cursorsAskedFor(pageAfter: (pageNumber: number) => object) {
  const cursors: (string | null)[] = []
  const { fake } = await aMessengerPage(({ path }) => {
    const bootstrap = { principal: { id: 'anna' }, friends: [] }
    if (!path.includes('/direct-conversations')) return aReply({ ...bootstrap, items: [] })
    // The push returns the new length, so the first request gets page number 1 and its cursor is
    // recorded in the same step.
    const pageNumber = cursors.push(new URLSearchParams(path.split('?')[1]).get('cursor'))
    return aReply({ items: [], watermark: 'now', ...pageAfter(pageNumber) })
  })
  fake.answer('vrd:business-draft', () => undefined)
  const direct = new DirectInboxStore(() => {})
  for (const end of [direct.start(), direct.watch()]) onTestFinished(end)
  await pass()
  const baseline = { revision: 1, domain: 'collaboration', generation: 1, online: true, baseline: true } as const
  raiseWindowEvent('vrd:business-changes', baseline)
  await pass(1000)
  return cursors
}

test('once all may have changed, the conversations are read to the last page without a pause', async () => {
  // Page 1 answers cursor '1', page 2 answers '2', and page 3 has no more, as 3 < 3 is false. So
  // three requests are made, the first without a cursor.
  const pageAfter = (pageNumber: number) => ({ has_more: pageNumber < 3, next_cursor: String(pageNumber) })
  expect(await cursorsAskedFor(pageAfter)).toEqual([null, '1', '2'])
})

test('a list whose next page is always the same one isn’t read without end', async () => {
  // The second request, made with 'same', is answered with 'same' again, and the reading stops
  // there.
  expect(await cursorsAskedFor(() => ({ has_more: true, next_cursor: 'same' }))).toEqual([null, 'same'])
})
