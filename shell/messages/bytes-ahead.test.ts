/*
 * Feeds `BytesAhead` a small part and then an array that comes in pieces, and checks which parts
 * it hands over.
 */
import { expect, test } from 'vitest'
import { BytesAhead } from './bytes-ahead.ts'

const bytes = (text: string) => new TextEncoder().encode(text)

test.each([
  ['whole', ['abc', 'def', 'g'], ['small', 'abcdefg', 'last']],
  ['cut short', ['abc', 'd'], ['small']],
])('pieces that come %s', (_how, pieces, parts) => {
  const ahead = new BytesAhead()
  ahead.add(bytes('small'))
  // Pieces of 3, 3 and 1 bytes fill the seven. The short case brings 3 and 1, so its array is left
  // out.
  ahead.expectPieces(7)
  for (const piece of pieces) ahead.add(bytes(piece))
  if (parts.length > 1) ahead.add(bytes('last'))
  expect(ahead.take().map(part => new TextDecoder().decode(part))).toEqual(parts)
  expect(ahead.take()).toEqual([])
})
