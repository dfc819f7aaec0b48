import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { MessengerStore } from './messenger-store.ts'

async function aMessenger() {
  const service = { status: 200 }
  const { fake } = await aMessengerPage(({ path }) => {
    const page = { has_more: true, next_cursor: `after ${new URLSearchParams(path.split('?')[1]).get('query')}` }
    const bootstrap = { principal: { id: 'anna' }, friends: [], friend_page: page, conversation_page: page }
    return aReply(path.endsWith('/bootstrap') ? bootstrap : { items: [], ...page }, service)
  })
  fake.answer('vrd:business-draft', () => undefined)
  const messenger = new MessengerStore({ revision: 1, translate: (name, ..._) => name, clearRouteRequest() {} })
  for (const end of [messenger.start(), messenger.direct.watch(), messenger.groups.watch()]) onTestFinished(end)
  await pass()

  /** Returns the cursors that the service was asked for. */
  async function loadMore(): Promise<string[]> {
    const before = fake.asked('vrd:business-request').length
    await Promise.all([messenger.direct.loadMoreConversations(), messenger.groups.loadMoreGroups()])
    const asked = fake.asked('vrd:business-request').slice(before)
    return asked.flatMap(({ path }) => new URLSearchParams(path.split('?')[1]).getAll('cursor'))
  }
  return { service, messenger, loadMore }
}

test('a failed search is repeated, and until then no further page of the old lists is asked for', async () => {
  const { service, messenger, loadMore } = await aMessenger()
  expect(await loadMore()).toEqual(Array(3).fill('after null'))
  service.status = 503
  messenger.setSearch('肝')
  await pass(1000)
  expect(await loadMore()).toEqual([])
  service.status = 200
  await pass(20_000)
  expect(await loadMore()).toEqual(Array(3).fill('after 肝'))
})

test('a search that is refused takes what the reader may no longer see', async () => {
  const { service, messenger } = await aMessenger()
  service.status = 403
  messenger.setSearch('肝')
  await pass(20_000)
  expect(messenger.direct.state.model).toBeUndefined()
})
