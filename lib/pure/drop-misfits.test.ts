/*
 * Each case gives a list, what should be left of it, and the leniency. The answer is changed in
 * place, so the tests compare the object they passed in.
 */
import * as v from 'valibot'
import { expect, test } from 'vitest'
import { dropMisfits } from './drop-misfits.ts'

const schema = v.object({ items: v.array(v.object({ id: v.string(), parts: v.optional(v.array(v.number())) })) })

const lenient = { mayEmptyLists: true, mayDropParts: true }

// For `[1, 'x']` the issue's path crosses two lists. By default the outer one loses the entry;
// with `mayDropParts` the inner one loses just 'x'.
test.each([
  ['an entry', [{ id: 'a', more: 5 }, null, { id: 7 }], [{ id: 'a', more: 5 }], {}],
  [
    'a whole entry, which would be saved without its part',
    [{ id: 'a' }, { id: 'b', parts: [1, 'x'] }],
    [{ id: 'a' }],
    {},
  ],
  ['nothing, where nothing fits', [{ id: 1 }, { id: 2 }], [{ id: 1 }, { id: 2 }], {}],
  ['only a part of an entry that is only shown', [{ id: 'a', parts: [1, 'x'] }], [{ id: 'a', parts: [1] }], lenient],
  ['all, where that is no failure', [{ id: 1 }, { id: 2 }], [], lenient],
])('what doesn’t fit into a list costs %s', (_, items, left, leniency) => {
  const answer = { items }
  dropMisfits(schema, answer, leniency)
  expect(answer).toEqual({ items: left })
})

// The path of this issue crosses no list, so nothing can be taken out.
test('an answer without a list in which everything fits is left to the check that follows', () => {
  const answer = { items: 'none' }
  dropMisfits(schema, answer)
  expect(answer).toEqual({ items: 'none' })
})
