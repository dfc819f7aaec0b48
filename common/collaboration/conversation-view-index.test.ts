/*
 * Checks that forgetting a recalled message leaves a valid index without its words, and that
 * malformed or oversized values aren't taken for an index.
 */
import { expect, test } from 'vitest'
import { forgetRecalledMessages, isConversationViewIndex } from './index.ts'

const anEntry = (message_id: string, repliesTo: string) => ({
  message_id,
  discussion_count: 2,
  reply: { message_id: repliesTo, available: true, summary: `words of ${repliesTo}` },
  pin: { pinned: true, revision: 1, can_unpin: false },
})

test('nothing of a recalled message stays, in its own entry or in replies to it', () => {
  // A chain: `b` replies to `a`, and `c` to `b`. Recalling `a` empties its entry and cuts the
  // quotation in `b`, but `c` quotes `b` and stays as it is.
  const index = { a: anEntry('a', 'z'), b: anEntry('b', 'a'), c: anEntry('c', 'b') }

  const forgotten = forgetRecalledMessages(index, new Set(['a']))

  expect(forgotten).toEqual({
    a: { message_id: 'a', reply: null, discussion_count: 0 },
    b: { ...index.b, reply: { message_id: 'a', available: false } },
    c: index.c,
  })
  expect([index, forgotten].map(isConversationViewIndex)).toEqual([true, true])
})

// The limit is 700 entries, so 701 well-formed ones fail by their number alone. An `image` may be
// absent, but an empty one lacks its required texts.
test.each([
  ['a list', []],
  ['an entry under another id', { b: anEntry('a', 'z') }],
  ['a negative count', { a: { ...anEntry('a', 'z'), discussion_count: -1 } }],
  ['half a picture', { a: { ...anEntry('a', 'z'), reply: { message_id: 'z', available: true, image: {} } } }],
  ['701 entries', Object.fromEntries(Array.from({ length: 701 }, (_, id) => [id, anEntry(String(id), 'z')]))],
])('%s is no index', (_, value) => {
  expect(isConversationViewIndex(value)).toBe(false)
})
