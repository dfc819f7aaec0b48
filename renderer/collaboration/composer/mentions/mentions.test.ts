/*
 * Checks which text before the cursor counts as a mention search, then how the store deals with
 * quick typing, replies out of order and overlapping pages. The requests are held back, so the
 * test decides when each one is answered.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../../base/page.fixture.ts'
import { aMessengerPage } from '../../messenger-page.fixture.ts'
import { queryAtEnd } from './mention-query.ts'
import { MentionStore } from './mention-store.ts'

test.for<[string, string | undefined]>([
  ['@', ''],
  ['请（@周', '周'],
  ['anna@lab', undefined],
  ['\ufffc@', undefined],
  ['@周 ', undefined],
  [`@${'x'.repeat(81)}`, undefined],
])('%j searches for %j', ([text, query]) => {
  expect(queryAtEnd(text)).toBe(query)
})

const aPage = (ids: string[], next_cursor?: string) =>
  aReply({ items: ids.map(id => ({ principal_id: id, display_name: id })), next_cursor })

test('only the latest search counts, and a further page adds those who are not listed yet', async () => {
  const { fake } = await aMessengerPage()
  const replies = fake.hold('vrd:business-request')
  const store = new MentionStore('group_1')
  onTestFinished(store.start())
  for (const [text, pauseMs] of [
    ['z', 149],
    ['zh', 150],
    ['zho', 150],
  ] as const) {
    // The "@" takes position 1, so the query "zh" ends at 4. After "z" only 149 ms pass, one short
    // of the delay, and it is never asked for.
    store.follow({ from: 1, to: 2 + text.length, text })
    await pass(pauseMs)
  }
  // The reply for "zho" comes before the older one for "zh", whose member must not appear.
  replies[1]?.resolve(aPage(['zhou'], 'next'))
  replies[0]?.resolve(aPage(['zhang']))
  await pass()
  void store.loadMore()
  await pass()
  replies[2]?.resolve(aPage(['zhou', 'zhong']))
  await pass()

  expect(store.state.members.map(({ principal_id }) => principal_id)).toEqual(['zhou', 'zhong'])
  expect(fake.asked('vrd:business-request').map(({ path }) => path.split('?')[1])).toEqual([
    'q=zh&page_size=50',
    'q=zho&page_size=50',
    'q=zho&page_size=50&cursor=next',
  ])
})
