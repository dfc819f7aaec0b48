/*
 * Checks that parsing a text in steps matches parsing it whole, that a block which looks the same
 * keeps its token array, and that thousands of footnotes finish within the time limit.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '../../../tests/support/random.ts'
import { type Block, GrowingMarkdown } from './growing-markdown.ts'
import { contentOf, randomGrowth } from './random-markdown.fixture.ts'

test('a text that came in pieces ends as if it had come whole', () => {
  for (let seed = 0; seed < 1000; seed++) {
    const states = randomGrowth(seededRandom(seed))
    const text = states.at(-1) ?? ''
    const growing = new GrowingMarkdown({ formulas: true })
    for (const state of states) growing.update(state, true)
    const whole = new GrowingMarkdown({ formulas: true }).update(text, false)
    // The text equals the last state, so without definitions this update parses just the last two
    // blocks again; earlier ones still come from the steps.
    expect(contentOf(growing.update(text, false)), JSON.stringify(text)).toBe(contentOf(whole))
  }
})

test('a change leaves the tokens of the other blocks as they are', () => {
  const growing = new GrowingMarkdown({})
  const before = growing.update('a\n\nb\n\nc\n\nd', true)
  const longer = growing.update('a\n\nb\n\nc\n\nde', true)
  // The common prefix ends at 3, where "b" starts, so parsing restarts at 0. The blocks "a", "c"
  // and "de" get their old arrays back because their source is found again.
  const mended = growing.update('a\n\nB!\n\nc\n\nde', false)
  const kept = (now: Block[], then: Block[]) => now.map(({ tokens }, index) => tokens === then[index]?.tokens)
  expect(kept(longer, before)).toEqual([true, true, true, false])
  expect(kept(mended, longer)).toEqual([true, false, true, true])
})

test('a text with thousands of footnotes opens at once', { timeout: 20_000 }, () => {
  const numbers = Array.from({ length: 8000 }, (_, number) => number)
  const text = [...numbers.map(number => `a[^${number}]`), ...numbers.map(number => `[^${number}]: b`)].join('\n\n')
  const notes = new GrowingMarkdown({}).update(text, false).at(-1)
  expect(notes?.tokens.filter(token => token.type === 'footnote_open')).toHaveLength(8000)
})
