/*
 * Checks how a ForwardStore selects runs of messages and keeps to its limit, on a plain object in
 * place of the conversation's store.
 */
import { expect, test, vi } from 'vitest'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { ForwardStore } from './forward-store.ts'

const idOf = (number: number) => `direct_message_${String(number).padStart(32, '0')}`

function aConversationOf(count: number) {
  const messages = Array.from({ length: count }, (_, number) => {
    // The message at index 2 is recalled, so it can't be selected and a list of 102 offers 101.
    return { message_id: idOf(number), message_type: number === 2 ? 'recalled' : 'text' } as CollaborationMessage
  })
  const state = { messages, loading: false, loadingOlder: false, olderCursor: null, jumps: 0 }
  const showError = vi.fn()
  return {
    forwarding: new ForwardStore({ conversation: { kind: 'direct', id: 't' }, state }, { showError }),
    showError,
  }
}

test('a run is selected in the order of the list, without what was recalled', () => {
  const { forwarding } = aConversationOf(6)
  forwarding.startForwardSelection(idOf(4))
  forwarding.toggleForwardSelection(idOf(0), { range: true })
  forwarding.toggleForwardSelection(idOf(2))
  expect(forwarding.state.selection).toEqual([0, 1, 3, 4].map(idOf))
  // The last toggle that counted was on 0, so the run is 0 to 1. Message 1 is selected, hence the
  // whole run is taken out.
  forwarding.toggleForwardSelection(idOf(1), { range: true })
  expect(forwarding.state.selection).toEqual([3, 4].map(idOf))
})

test('more than 100 are refused, and the selection stays', () => {
  const { forwarding, showError } = aConversationOf(102)
  forwarding.startForwardSelection(idOf(0))
  forwarding.toggleAll()
  forwarding.toggleForwardSelection(idOf(101), { range: true })
  expect(forwarding.state.selection).toEqual([idOf(0)])
  expect(showError.mock.calls.length).toBe(2)
  // A refused run doesn't move the anchor from 0. Up to 100 there are 101 messages less the
  // recalled one, which just fits.
  forwarding.toggleForwardSelection(idOf(100), { range: true })
  expect(forwarding.state.selection).toHaveLength(100)
})
