/*
 * Checks where text is cut and how many lines each piece counts.
 */
import { expect, test } from 'vitest'
import { splitIntoPieces } from './text-pieces.ts'

test.each([
  ['', []],
  ['a\nb\nc\nd', ['a\nb\n:2', 'c\nd:2']],
  ['abcdefg\n', ['abcde:1', 'fg\n:1']],
  ['abcd🧬e', ['abcd:1', '🧬e:1']],
])('%j is cut into %j', (text, pieces) => {
  // With a limit of 5, 'abcd🧬e' is cut after 4, since the fifth unit is half of the emoji.
  expect(splitIntoPieces(text, 5).map(piece => `${piece.text}:${piece.lines}`)).toEqual(pieces)
})
