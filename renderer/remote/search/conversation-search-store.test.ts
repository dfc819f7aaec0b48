/*
 * Runs the search store against a fake desktop that answers page by page, and checks the matches
 * and the status line that result.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ConversationSearchPage } from '../../../common/conversation/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { ConversationSearchStore, searchLocalPage, searchStatusOf } from './conversation-search-store.ts'

function aPage(ids: string[], nextCursor: string | null): ConversationSearchPage {
  return { matches: ids.map(id => ({ id, author: '用户', snippet: id, start: 0, length: 1 })), nextCursor, scanned: 10 }
}

function aSearch() {
  const fake = new FakeDesktop()
  aPageOn(fake)
  const search = new ConversationSearchStore({ sessionId: 's1', readPage: searchLocalPage })
  onTestFinished(search.start())
  // Waits as long as the store's typing delay, so the search has begun when this returns.
  const type = async (text: string) => {
    search.type(text)
    await pass(250)
  }
  return { fake, search, type, status: () => searchStatusOf(search.state) }
}

test('a long history is searched in stretches, and a message that comes twice is listed once', async () => {
  const { fake, search, type, status } = aSearch()
  // Pages 0 to 29 each bring `twice` and one new id. The first run stops after 25 pages with 1 +
  // 25 = 26 matches, and the second adds the last 5.
  fake.answer('vrd:conversation-search', ({ cursor }) => {
    const page = Number(cursor ?? 0)
    return aPage(['twice', `m${page}`], page < 29 ? String(page + 1) : null)
  })
  await type('肝')
  expect(status()).toBe('26 条匹配消息 · 历史尚未搜索完')
  await search.searchOn()
  expect(status()).toBe('31 条匹配消息')
  // No match is current yet, so a step back lands on the last one, and the next step wraps round
  // to the first.
  expect(search.step(-1)?.id).toBe('m29')
  expect(search.step(1)?.id).toBe('twice')
})

test('a cursor that comes back ends the search, and keeps what was found', async () => {
  const { fake, search, type } = aSearch()
  fake.answer('vrd:conversation-search', () => aPage(['a'], 'same'))
  await type('肝')
  expect(search.state).toMatchObject({ error: '搜索历史分页异常，请重试。', matches: [{ id: 'a' }] })
})

test('the result for an earlier text is dropped, and blanks are not searched', async () => {
  const { fake, type, status } = aSearch()
  const calls = fake.hold('vrd:conversation-search')
  for (const text of [' ', '肝', '肝脏']) await type(text)
  // The blank text made no call, so this answers the newest text first and the outdated one after
  // it.
  calls[1]?.resolve(aPage([], null))
  calls[0]?.resolve(aPage(['late'], null))
  await pass()
  expect(calls.length).toBe(2)
  expect(status()).toBe('0 条匹配消息 · 没有匹配内容')
})
