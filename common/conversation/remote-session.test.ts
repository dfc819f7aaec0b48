/*
 * Checks how a snapshot of a remote session becomes conversation state, when its turn counts as
 * running, and how one live turn is merged into a loaded page. The merge cases write their items
 * as ids separated by spaces.
 */
import { expect, test } from 'vitest'
import { anItem } from './conversation.fixture.ts'
import { isTurnRunning, mergeRemoteTurnItems, sessionStateFromSnapshot } from './remote-session.ts'

/**
 * An empty string has no match, and the fallback turns that into an empty list.
 */
const itemsOf = (ids: string, text: string) => (ids.match(/\S+/g) ?? []).map(id => anItem({ id, text }))

// A star marks an item that was taken from the live list.
test.each([
  ['what follows the overlap is appended', 't1:a t1:b', 't1:b t1:c', undefined, 't1:a t1:b* t1:c*'],
  ['what precedes it is not', 't1:b', 't1:a t1:b', 't1', 't1:b*'],
  ['nothing is appended without an overlap', 't1:a', 't1:c', 't1', 't1:a'],
  ['nor when the page ends with another turn', 't1:a t2:a', 't1:a t1:b', 't1', 't1:a* t2:a'],
  ['a new turn is appended whole, and no other is touched', 't1:a', 't1:a t2:a t2:b', 't2', 't1:a t2:a* t2:b*'],
  ['nothing is taken when no turn is known', '', 't1:a', null, ''],
])('merging: %s', (_, loaded, live, turnId, expected) => {
  const merged = mergeRemoteTurnItems(itemsOf(loaded, ''), itemsOf(live, '*'), turnId)
  expect(merged.map(({ id, text }) => id + text).join(' ')).toBe(expected)
})

test.each([
  ['inProgress', 'running'],
  ['stopping', 'stopping'],
  ['queued', 'idle'],
])('a snapshot that says %s is %s', (status, expected) => {
  // `queued` isn't a known status and falls back to `idle`. The empty turn id becomes null, and
  // the absent lists become empty ones.
  expect(sessionStateFromSnapshot({ session_id: 's1', turn_id: '', status })).toMatchObject({
    threadId: 's1',
    turnId: null,
    status: expected,
    items: [],
    approvals: [],
  })
})

test('a turn whose timing has ended no longer runs, whatever the session says', () => {
  const snapshot = { status: 'inProgress', turn_id: 't2' }
  // The ended timing is that of `t1`, while the snapshot names `t2`, so it has no say here.
  expect(isTurnRunning({ ...snapshot, turnTimings: { t1: { status: 'completed' } } })).toBe(true)
  expect(isTurnRunning({ ...snapshot, turnTimings: { t2: { status: 'completed' } } })).toBe(false)
})
