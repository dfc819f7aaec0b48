/*
 * Checks the order in which ids are tried, and that a malformed first one, such as 'no spaces'
 * with its space, ends the search instead of giving way to a later id.
 */
import { expect, test } from 'vitest'
import { pickActivityOperationId } from './activity-rules.ts'

test.each([
  [{ operation_id: 'body' }, { id: 'id' }, 'key', 'body'],
  [{}, { operation_id: 'response' }, 'key', 'key'],
  [undefined, { message_id: 'm:1', id: 'id' }, undefined, 'm:1'],
  [{ operation_id: 'no spaces' }, { id: 'id' }, undefined, undefined],
  [{}, { id: 7 }, undefined, undefined],
])('the first id that is there counts, if it is well formed (%#)', (body, response, key, expected) => {
  expect(pickActivityOperationId(body, response, key)).toBe(expected)
})
