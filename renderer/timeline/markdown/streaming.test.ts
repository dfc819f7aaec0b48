/*
 * Feeds random markdown through preparation and rendering one growth state at a time, then
 * compares the final content with that of a fresh reader given the finished text in one call.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '../../../tests/support/random.ts'
import { GrowingMarkdown } from '../../ui/markdown/growing-markdown.ts'
import { contentOf, randomGrowth } from '../../ui/markdown/random-markdown.fixture.ts'
import { StreamedPreparation } from './prepare/streamed-preparation.ts'

/**
 * Both objects live as long as the reader, so a comparison without any growth needs a new one.
 */
function aReader() {
  const preparation = new StreamedPreparation()
  const markdown = new GrowingMarkdown({ formulas: true })
  return (text: string, streaming: boolean) => markdown.update(preparation.update(text, streaming), streaming)
}

// Unlike the written text, the prepared one also changes before its end while it grows.
test('an answer that came in pieces ends as if it had come whole', () => {
  for (let seed = 0; seed < 1000; seed++) {
    const states = randomGrowth(seededRandom(seed))
    const text = states.at(-1) ?? ''
    const read = aReader()
    for (const state of states) read(state, true)
    // The text doubles as the failure message, which shows the markdown that broke.
    expect(contentOf(read(text, false)), JSON.stringify(text)).toBe(contentOf(aReader()(text, false)))
  }
})
