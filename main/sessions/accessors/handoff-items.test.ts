/*
 * Pins down what a reader on another device is given: which fields are withheld, and how the size
 * budget cuts the list off.
 */
import { expect, test } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import { trimItemsForHandoff } from './handoff-items.ts'

test('a remote reader gets no raw reasoning, no picture and no path of the project folder', () => {
  // The first item has no summary and vanishes, so three items become two.
  const items = [
    anItem({ type: 'reasoning', text: 'raw', reasoning: { content: ['raw'], summary: [] } }),
    anItem({ type: 'reasoning', text: 'raw', detail: 'raw', reasoning: { content: ['raw'], summary: ['一', '二'] } }),
    anItem({ images: [{ name: 'a', dataURL: 'raw' }], imageView: { path: '/cells/a.png', name: 'a', show: true } }),
  ]
  const trimmed = trimItemsForHandoff(items, '/cells')
  expect(trimmed).toMatchObject([{ text: '一\n二' }, { imageView: { path: 'a.png' } }])
  expect(JSON.stringify(trimmed)).not.toContain('raw')
})

test('an item beyond the budget keeps the older ones back too', () => {
  // About 2,000,000 bytes against a budget of 1,100,000. Each diff is below the 24,000 limit for a
  // text, so none is shortened. The small item before it would fit, but is dropped too.
  const huge = anItem({ files: Array.from({ length: 100 }, () => ({ path: 'a', diff: 'x'.repeat(20_000) })) })
  const trimmed = trimItemsForHandoff([anItem(), huge, anItem({ text: 'x'.repeat(30_000) })], '/cells')
  expect(trimmed.map(({ text }) => text.length)).toEqual([24_000])
})
