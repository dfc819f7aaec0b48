/*
 * Checks three things for each pair: the patch turns the earlier value into the later one, the
 * earlier one stays untouched, and equal data gives no patch.
 */
import { expect, test } from 'vitest'
import { applyPatch, diffValue } from './value-patch.ts'

const [a, b, c] = ['a', 'b', 'c'].map(id => ({ id, text: id }))

test.each([
  ['a field comes, one goes and one changes its type', { x: 1, y: [1] }, { y: { 0: 1 }, z: null }],
  ['a text grows, shrinks and is replaced', ['ab', 'ab', 'ab'], ['abc', 'a', 'xy']],
  ['entries move, come and go', [a, b], [c, b, a, { id: 'd' }]],
  ['a list loses its end', [a, b, c], [a, b]],
  ['an id stands twice', [a, { ...a, text: 'again' }], [a, a, b]],
  ['lists hold lists', [[1], [2]], [[1], [2, [3]], []]],
  ['a key is named like the prototype', {}, JSON.parse('{"__proto__":{"x":1},"constructor":2}')],
])('%s', (_, before, after) => {
  const untouched = JSON.stringify(before)
  // Compared as text, so the order of keys counts too.
  expect(JSON.stringify(applyPatch(before, diffValue(before, after)))).toBe(JSON.stringify(after))
  expect(JSON.stringify(before)).toBe(untouched)
  // Parsed anew, the second value shares no object with the first, so equality must be found in
  // the contents.
  expect(diffValue(after, JSON.parse(JSON.stringify(after)))).toBeUndefined()
})
