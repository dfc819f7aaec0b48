import * as v from 'valibot'
import { expect, test } from 'vitest'
import { dropMisfits } from './drop-misfits.ts'

const schema = v.object({ items: v.array(v.object({ id: v.string(), parts: v.optional(v.array(v.number())) })) })

test.each([
  ['an entry', [{ id: 'a' }, null, { id: 7, parts: ['x'] }], [{ id: 'a' }], 1],
  ['only a part of an entry', [{ id: 'a', parts: [1, 'x'], more: 5 }], [{ id: 'a', parts: [1], more: 5 }], 1],
  ['an entry without a part that can be read', [{ id: 'a' }, { id: 'b', parts: ['x', 'y'] }], [{ id: 'a' }], 1],
  ['not all that there is', [{ id: 1 }, { id: 2 }], [{ id: 2 }], 1],
  ['all, where that is no failure', [{ id: 1 }, { id: 2 }], [], 0],
])('what doesn’t fit into a list costs %s', (_, items, left, least) => {
  const answer = { items }
  dropMisfits(schema, answer, least)
  expect(answer).toEqual({ items: left })
})

test('an answer without a list in which everything fits is left to the check that follows', () => {
  const answer = { items: 'none' }
  dropMisfits(schema, answer)
  expect(answer).toEqual({ items: 'none' })
})
