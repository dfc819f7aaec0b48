/*
 * Starts from a catalogue entry and a snapshot that agree on a completed outcome, and changes one
 * side per row to see whether `seenIn` still hands the ticket back.
 */
import { expect, test } from 'vitest'
import { aWorkspace } from '../cloud.fixture.ts'
import { seenIn } from './read-receipts.ts'

/**
 * The stamp '5' belongs to the entry's `updated_at: 5` below. With 6 there the outcome is a later
 * one, and this ticket no longer covers it.
 */
const ticket = { key: 'k', stamp: '5', version: 1 }

interface Given {
  session?: object
  snapshot?: object
  pending?: boolean
  statusFreshness?: 'stale'
}

test.each<[string, Given, boolean]>([
  ['the outcome itself', {}, true],
  ['a stop', { session: { status: 'cancelled' }, snapshot: { status: 'interrupted' } }, true],
  ['a page from before the end', { snapshot: { status: 'running' } }, false],
  ['a page that is being read anew', { pending: true }, false],
  ['a page of another session', { snapshot: { session_id: 's2' } }, false],
  ['a later outcome', { session: { updated_at: 6 } }, false],
  ['a stale catalogue', { statusFreshness: 'stale' }, false],
])('whether %s counts as read', (_case, given, isRead) => {
  const { session, snapshot, pending = false, statusFreshness } = given
  const listed = { id: 's1', project_id: 'p1', title: '', archived: false, status: 'completed', updated_at: 5 }
  const workspace = aWorkspace({ sessions: [{ ...listed, ...session }], statusFreshness })
  const read = { pending, state: 'ready', snapshot: { session_id: 's1', status: 'completed', ...snapshot } }
  // `toBe` asks for the same ticket object, not an equal copy.
  expect(seenIn({ workspace, read, sessionId: 's1', ticket }).ticket).toBe(isRead ? ticket : undefined)
})
