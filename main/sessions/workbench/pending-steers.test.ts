/*
 * Checks which steers `pendingSteerItems` lists for a running conversation, and that it lists none
 * once that conversation has failed.
 */
import { expect, test } from 'vitest'
import { aConversation, anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { PendingSteer } from '../../../common/conversation/index.ts'
import { pendingSteerItems } from './pending-steers.ts'

const aSteer = (given: Partial<PendingSteer>) => ({
  text: '',
  attachments: [],
  pendingSteer: { turnId: 'turn', sentAt: 1, status: 'accepted' as const, images: [], ...given },
})

test('the steers of the running turn show, oldest first, until the conversation has them', () => {
  // `later` stands before `earlier`, so the expected order comes from sorting by `sentAt`. The
  // last three each fail on one ground: already in the conversation, interrupted, or sent into
  // another turn.
  const records = {
    later: aSteer({ sentAt: 2 }),
    earlier: aSteer({ status: 'uncertain' }),
    shown: aSteer({}),
    stopped: aSteer({ status: 'interrupted' }),
    foreign: aSteer({ turnId: 'other' }),
  }
  const items = [anItem({ type: 'userMessage', clientId: 'shown' })]
  const state = aConversation({ status: 'running', turnId: 'turn', items })
  expect(pendingSteerItems(records, state).map(({ item }) => item.clientId)).toEqual(['earlier', 'later'])
  // A failed conversation has no active turn, so even steers with a matching turn id drop out.
  expect(pendingSteerItems(records, { ...state, status: 'failed' })).toEqual([])
})
