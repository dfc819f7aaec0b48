/*
 * Covers how a session's messages are searched, indexed, merged and shared. Small builders make
 * shown items and raw history entries, and a reader hands out prepared pages in place of the
 * runtime. Most cases turn on ids of the form turn:item, which tie a loaded item to its entry in
 * the history.
 */
import { expect, test } from 'vitest'
import {
  type DisplayItem,
  emptyInteractions,
  searchItems,
  type UserMessageRecord,
} from '../../../common/conversation/index.ts'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import type { ItemEntry, Page } from '../../../common/runtime/index.ts'
import { displayItem } from '../display/display-item.ts'
import { lastVisibleUserText, matchesOnlyInternalControl } from './internal-control.ts'
import { mergeHistoryItems, mergeNavigation } from './merge-history.ts'
import { loadNavigationIndex } from './navigation-index.ts'
import { sharingHistory } from './sharing-history.ts'

const shown = (id: string, more: Partial<DisplayItem> = {}) => ({
  id,
  type: 'userMessage',
  text: '',
  status: '',
  ...more,
})
const entry = (turnId: string, id: string, more: object = {}) =>
  ({ turnId, item: { id, type: 'userMessage', content: [{ type: 'text', text: id }], ...more } }) as ItemEntry
const page = (data: ItemEntry[], nextCursor: string | null = null): Page<ItemEntry> => ({ data, nextCursor })
/**
 * Pages are used up in order, and a read beyond the last one fails the test, so each case also
 * fixes how many reads are allowed.
 */
const reader = (pages: Page<ItemEntry>[]) => async () => pages.shift() ?? expect.unreachable()
const check = () => {}

/**
 * The two records share the text p53, but only the second was sent by the desktop.
 */
const userMessages = {
  own: { text: '分析 p53', attachments: [] },
  control: { text: '继续浏览器任务 p53', attachments: [], internalControl: { visibility: 'internal_control' } },
} as unknown as Record<string, UserMessageRecord>

test('a search takes its query literally and says where the match lies', () => {
  // This capital letter becomes two code units in lower case, so a position found in lowered text
  // would be off by 100 here.
  const text = `${'İ'.repeat(100)}A.B${'x'.repeat(200)}`
  const items = [shown('1', { text }), shown('2', { text: 'axb' }), shown('3', { type: 'reasoning', text: 'a.b' })]
  expect(searchItems(items, ' a.b ')).toEqual([
    { id: '1', author: '用户', snippet: `…${'İ'.repeat(60)}A.B${'x'.repeat(120)}…`, start: 61, length: 3 },
  ])
  // Each emoji takes two code units. The match lies at 101, and a cut 60 units earlier would split
  // a pair, so 30 whole emojis stay: 1 + 60 + 1 = 62.
  expect(searchItems([shown('1', { text: `${'🧬'.repeat(50)} A.B` })], 'a.b')).toMatchObject([
    { snippet: `…${'🧬'.repeat(30)} A.B`, start: 62 },
  ])
})

test("what the desktop sent in the user's name is neither previewed nor found", () => {
  expect(lastVisibleUserText(userMessages)).toBe('分析 p53')
  expect(lastVisibleUserText({})).toBeUndefined()
  const isHidden = (query: string) => matchesOnlyInternalControl(userMessages, query, '任务')
  // Only the first query hits the control message alone. The second is in both messages, the third
  // is in the session's name, the fourth is nowhere and the empty one matches everything.
  expect(['浏览器', 'P53', '任务', '无', ''].map(isHidden)).toEqual([true, false, false, false, false])
})

test('the index has every turn, the messages and the answers, also those of which no record is left', async () => {
  const question = aQuestion()
  const reply = {
    schema: 'vrd.hitl/v1',
    requestKey: 't1:ask',
    submissionId: 's',
    resolutionSource: 'user',
    answers: [{ questionId: question.id, answer: '对照' }],
  }
  const asked = entry('t1', 'ask', {
    type: 'dynamicToolCall',
    tool: 'request_user_input',
    arguments: { purpose: 'decision', questions: [question] },
    contentItems: [{ type: 'inputText', text: JSON.stringify(reply) }],
  })
  // The first picture takes its name from its path, the second from its position in the message.
  const pictures = { content: [{ type: 'localImage', path: '/a/gel.png' }, { type: 'image' }] }
  const pages = [
    page([entry('t1', 'first', pictures), asked], 'more'),
    page([entry('t2', 'x', { clientId: 'control' })]),
  ]
  const interactions = emptyInteractions()

  const index = await loadNavigationIndex({
    readPage: reader(pages),
    project: displayItem,
    interactions,
    userMessages,
    check,
  })

  expect(index).toMatchObject({
    turnIds: ['t1', 't2'],
    entries: [
      { id: 't1:first', images: [{ name: 'gel.png' }, { name: '图片 2' }] },
      { id: 'hitl:t1:ask', turnId: 't1', text: '决策一：对照', revision: 0 },
    ],
  })
  // The answer was found in the history; the caller's interactions must not be changed by that.
  expect(interactions).toEqual(emptyInteractions())
})

test('a message that carried answers gives way to them, also while the question is not loaded', () => {
  const answer = {
    id: 'hitl:t1:ask',
    anchorId: 'hitl:t1:ask',
    turnId: 't1',
    revision: 0,
    kind: 'hitl',
    text: '',
  } as const
  const interactions = emptyInteractions()
  interactions.answers['t1:ask'] = { answers: ['是'], status: 'answered', clientUserMessageId: 'c' }
  // The first item has the client id that the answer names, so it is dropped as the carrier. The
  // other one adds its turn t3.
  const items = [shown('t2:carrier', { clientId: 'c' }), shown('t3:next')]

  const { turnIds, entries } = mergeNavigation({ turnIds: ['t1', 't2'], entries: [answer] }, items, interactions)

  expect(turnIds).toEqual(['t1', 't2', 't3'])
  expect(entries.map(({ id }) => id)).toEqual(['hitl:t1:ask', 't3:next'])
})

test('older history goes to its place and replaces nothing that is shown', () => {
  const live = shown('t2:b', { text: '新' })
  // The shared t2:b shows that t2:a belongs before it. Turn t9 isn't in the list of turns, so it
  // goes last.
  const merged = mergeHistoryItems([live, shown('t9:a')], [shown('t2:a'), shown('t2:b'), shown('t1:a')], ['t1', 't2'])
  expect(merged.map(({ id }) => id)).toEqual(['t1:a', 't2:a', 't2:b', 't9:a'])
  // Identity matters here: the shown item itself must remain, not an equal or older copy.
  expect(merged[2]).toBe(live)
})

function share(pages: Page<ItemEntry>[], turnIds = ['t0', 't1']) {
  // Only t1:b is loaded, so t1 is the turn that sharing has to complete from the history.
  const state = { items: [shown('t1:b')], navigation: { turnIds, entries: [] } }
  return sharingHistory(state, { readPage: reader(pages), project: async item => displayItem(item), check })
}

test('a turn that is partly loaded is shared whole', async () => {
  const items = await share([page([entry('t1', 'a')], 'more'), page([entry('t1', 'b')])])
  expect(items.map(({ id }) => id)).toEqual(['t1:a', 't1:b'])
})

// In the first row the loaded item's turn is missing from the turn list, and no page may be read
// at all. The others vary the pages: another turn only, 5001 items, an item twice, a cursor twice,
// an empty page with a cursor, and a history without the shown item.
test.each<[string, Page<ItemEntry>[], string[]?]>([
  ['范围过大或已变化', [], ['t0']],
  ['不完整', [page([entry('t0', 'b')])]],
  ['不完整', [page(Array.from({ length: 5001 }, (_, index) => entry('t1', `${index}`)))]],
  ['分页重复', [page([entry('t1', 'b')], 'more'), page([entry('t1', 'b')])]],
  ['分页异常', [page([entry('t1', 'a')], 'same'), page([entry('t1', 'b')], 'same')]],
  ['分页异常', [page([], 'more')]],
  ['分享历史已变化', [page([entry('t1', 'a')])]],
])('nothing is shared: %s (%#)', async (message, pages, turnIds) => {
  await expect(share(pages, turnIds)).rejects.toThrow(message)
})
