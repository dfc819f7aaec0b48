/*
 * Checks the rail's text and position rules with plain numbers, without a page.
 */
import { expect, test } from 'vitest'
import { excerptOf, findCurrent, placeCard } from './rail-rules.ts'

test.each([
  { scrollTop: 0, current: 0 },
  { scrollTop: 467, current: 0 },
  { scrollTop: 468, current: 1 },
  { scrollTop: 1496, current: 3 },
])('at $scrollTop px message $current is being read', ({ scrollTop, current }) => {
  // The reading line lies 32 px below the top: 467 + 32 misses 500, 468 + 32 meets it. At 1496
  // only 4 px remain, so the last message counts although its top is at 1900.
  const topOf = (index: number) => [100, 500, 1200, 1900][index] ?? 0
  expect(findCurrent(4, topOf, { scrollTop, scrollHeight: 2000, clientHeight: 500 })).toBe(current)
})

test.each([
  [{ text: ' 第一行\n\n第二行 ' }, '第一行 第二行'],
  [{ text: '长'.repeat(181) }, `${'长'.repeat(180)}…`],
  [{ text: '', images: [{ name: 'a.png' }, { name: 'b.png' }] }, '图片消息：a.png、b.png'],
  [{ text: ' ' }, '附件消息'],
])('the card of %j reads %s', (fields, excerpt) => {
  expect(excerptOf({ id: 'a', anchorId: 'a', revision: 0, kind: 'message', ...fields })).toBe(excerpt)
})

test('a card stays inside a short window', () => {
  // Unclamped this would be left -88 and top -40.
  const place = placeCard({ left: 200, middle: 10 }, { width: 280, height: 100 }, { width: 640, height: 300 })
  expect(place).toEqual({ left: 8, top: 8 })
})
