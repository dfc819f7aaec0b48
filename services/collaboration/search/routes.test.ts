/*
 * Checks searching and file lists through the HTTP routes, on small conversations built for each
 * test. The first test runs a table of queries against one group, and the second pages through
 * files while new ones arrive.
 */
import { expect, test } from 'vitest'
import { sampleFiles } from '../../../tests/support/services/messenger.ts'
import { aMessenger, featuresOf, fieldOf } from '../messenger.fixture.ts'

/**
 * Eight pixels square, because only the name matters here.
 */
const picture = (name: string) => sampleFiles.gelPicture(name, 1, [8, 8])

test('search and the list of files find by any part of a word, by kind, sender and time', async () => {
  const { messenger, ann, bob, direct, group } = await aMessenger()
  // Matches several of the queries but belongs to another conversation, so it must not turn up.
  messenger.send(direct, ann, '别处的生长曲线')
  // Has a fixed time so that the query with after and before finds it alone; the others are sent
  // at the present time.
  messenger.send(group, ann, '生长曲线 OD600', { sentAt: Date.parse('2026-03-01T12:00:00Z') })
  messenger.send(group, bob, '存活率 50%，见 HTTPS://example.org')
  messenger.send(group, bob, [picture('甲.png'), sampleFiles.pdf('曲线.pdf'), picture('乙.png')])
  messenger.send(group, ann, sampleFiles.zip('数据.zip'))
  // Numbers are sequence numbers and strings are file names, newest first. Message 3 has no typed
  // text, yet 曲线 finds it by its PDF's name. The query %25 decodes to a percent sign, which must
  // match literally and not as a wildcard.
  const cases = {
    'search?q=长曲': [1],
    'search?q=曲线': [3, 1],
    'search?q=od6': [1],
    'search?q=%25': [2],
    'search?category=link': [2],
    [`search?sender=${bob.principalId}`]: [3, 2],
    'search?after=2026-03-01T00:00:00Z&before=2026-03-02T00:00:00Z': [1],
    'search?category=file': ['数据.zip', '曲线.pdf'],
    'search?category=image&q=乙': ['乙.png'],
    'files?category=document': ['曲线.pdf'],
    'files?category=other': ['数据.zip'],
  }
  for (const [query, expected] of Object.entries(cases)) {
    const { items } = await ann.call(`GET ${featuresOf(group)}/${query}`)
    const found = items.map(
      (item: { file_name?: string; message: { sequence_no: number } }) => item.file_name ?? item.message.sequence_no,
    )
    expect(found, query).toEqual(expected)
  }
  // A category alone doesn't count as a filter, so the reply asks for one.
  expect(await ann.call(`GET ${featuresOf(group)}/search?q=&category=all`)).toMatchObject({
    items: [],
    requires_filter: true,
  })
  expect(fieldOf('display_name', await ann.call(`GET ${featuresOf(group)}/search-authors`))).toEqual(['安然', 'Bob'])
})

test('a cursor goes on within one message, also after newer files have come', async () => {
  const { messenger, ann, direct } = await aMessenger()
  messenger.send(direct, ann, ['1.png', '2.png', '3.png'].map(picture))
  const files = `GET ${featuresOf(direct)}/files?page_size=2`
  const first = await ann.call(files)
  messenger.send(direct, ann, picture('4.png'))
  // The first page ends inside a message, whose files share one sequence number. The cursor
  // therefore has to hold the part index too, or 1.png would be skipped or repeated.
  const second = await ann.call(`${files}&cursor=${first.next_cursor}`)
  expect(fieldOf('file_name', first)).toEqual(['3.png', '2.png'])
  expect(fieldOf('file_name', second)).toEqual(['1.png'])
  expect(second.has_more).toBe(false)
})
