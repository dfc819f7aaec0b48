/*
 * Feeds small in-memory streams to the bounded reader under a limit of four bytes, to show that
 * the limit itself still passes.
 */
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { readBounded, TooLargeError } from './read-bounded.ts'

const streamOf = (...texts: string[]) => Readable.from(texts.map(text => Buffer.from(text)))

test.each([
  [[], ''],
  [['ab', 'cd'], 'abcd'],
])('%j fits into four bytes', async (chunks, text) => {
  expect(String(await readBounded(streamOf(...chunks), 4))).toBe(text)
})

test('one byte too many ends the source', async () => {
  // The running size goes from 2 to 5 at the second chunk, so the third is never asked for.
  const source = streamOf('ab', 'cde', 'never read')
  await expect(readBounded(source, 4)).rejects.toThrow(TooLargeError)
  expect(source.destroyed).toBe(true)
})
