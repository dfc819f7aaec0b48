/*
 * Runs made-up facts about a session through `deriveSessionStatus` and compares its kind,
 * freshness and waiting reason, joined into one string. The helpers build the two main sources, a
 * live connection and a stored receipt. They fill different keys, so a case can spread both into
 * one object. Turn `t1` is the current one unless a case says otherwise, and `t0` stands for an
 * earlier turn.
 */
import { expect, test } from 'vitest'
import {
  aConversation,
  anAgentNode,
  anApproval,
  aRecovery,
  interactionsWith,
} from '../conversation/conversation.fixture.ts'
import type { AgentTreeNode, ConversationState } from '../conversation/index.ts'
import { aHitlRecord } from '../questions/questions.fixture.ts'
import type { CancelRequest, ExecutionReceipt, OutcomeKind } from './execution-receipt.ts'
import { deriveSessionStatus, type SessionFacts } from './local-session-status.ts'

/**
 * Without `children` there is no agent tree at all, and the raw status comes straight from the
 * connection. An empty array gives a tree without children, which takes the path through
 * `agentTreeStatus`.
 */
function open(state: Partial<ConversationState>, children?: Partial<AgentTreeNode>[]): SessionFacts {
  const agentTree = children && { nodes: children.map(child => anAgentNode(child)), loadFailed: false }
  return { connection: { state: aConversation(state), agentTree } }
}

/**
 * By default the receipt says that `t1` is running and confirmed. Later fields win, so `turnId:
 * 't2'` leaves an outcome of `t1` behind as an earlier turn's.
 */
function stored(fields: Partial<ExecutionReceipt>): SessionFacts {
  return { receipt: { freshness: 'confirmed', version: 1, turnId: 't1', phase: 'running', ...fields } }
}

const running = { status: 'running', turnId: 't1' } as const
const ended = (kind: OutcomeKind) => ({ phase: kind, lastOutcome: { kind, turnId: 't1' } })
/**
 * It carries no `requestId`, so only the turn decides whether the request counts. With `t0`
 * against the current `t1` it is dropped, and the session stays `running`.
 */
const stop = (status: CancelRequest['status'], turnId = 't1') => ({
  cancelRequest: { id: 'stop', requestedAt: 0, status, turnId },
})
const questionOf = (turnId: string) => ({ interactions: interactionsWith(aHitlRecord({ turnId })) })

test.each<[string, SessionFacts, string]>([
  ['a draft', { fallbackStatus: 'idle', draft: true }, 'idle confirmed'],
  ['a thread without an outcome', { fallbackStatus: 'idle' }, 'ready confirmed'],
  ['an outcome known only as attention', { fallbackStatus: 'idle', attention: { kind: 'failed' } }, 'failed confirmed'],
  ['a reopened session', { ...open({}), ...stored(ended('completed')) }, 'completed confirmed'],
  ['the outcome of an earlier turn', stored({ ...ended('failed'), phase: 'idle', turnId: 't2' }), 'ready confirmed'],
  ['running, with nobody connected', stored({}), 'running stale'],
  [
    'a connection lost in a turn',
    { ...open({ status: 'failed' }), ...stored({ freshness: 'stale' }) },
    'running stale',
  ],
  ['a recovery under way', open({ status: 'failed', recovery: aRecovery() }), 'failed stale'],
  ['an approval', open({ ...running, approvals: [anApproval()] }), 'waiting confirmed approval'],
  ['a question', open({ ...running, ...questionOf('t1') }), 'waiting confirmed answer'],
  ['a question of an earlier turn', open({ ...running, ...questionOf('t0') }, []), 'running confirmed'],
  ['a step in the browser', { ...open(running), hasWaitingAttention: true }, 'waiting confirmed browser'],
  ['a waiting child', open(running, [{ waitingInput: true }]), 'waiting confirmed answer'],
  [
    'a child that outlasts the root',
    { ...open({ status: 'completed' }, [{ status: 'running' }]), ...stored(ended('completed')) },
    'running confirmed',
  ],
  ['a stop under way', { ...open(running), ...stored(stop('pending')) }, 'cancelling confirmed'],
  ['a stop of an earlier turn', { ...open(running), ...stored(stop('pending', 't0')) }, 'running confirmed'],
  ['an uncertain stop', { ...open(running), ...stored(stop('uncertain')) }, 'cancelling uncertain'],
  ['a turn that beat its stop', stored({ ...ended('completed'), ...stop('uncertain') }), 'completed confirmed'],
  [
    'a confirmed stop',
    { ...open({ status: 'interrupted' }), ...stored({ ...ended('cancelled'), ...stop('confirmed') }) },
    'cancelled confirmed',
  ],
])('%s', (_, facts, expected) => {
  // Most cases have no waiting reason. The empty default and the `trim` then leave two words, such
  // as `ready confirmed`, instead of a trailing `undefined`.
  const { kind, freshness, waitingReason = '' } = deriveSessionStatus(facts)
  expect(`${kind} ${freshness} ${waitingReason}`.trim()).toBe(expected)
})
