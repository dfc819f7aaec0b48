/*
 * Fixes the order in which agentTreeStatus weighs the root against its children. Each row lays its
 * fields over a completed root and one child, so a row with two competing conditions shows which
 * one wins.
 */
import { expect, test } from 'vitest'
import { aHitlRecord } from '../questions/questions.fixture.ts'
import { type AgentTreeNode, type AgentTreeStatus, agentTreeStatus } from './agent-tree.ts'
import { aConversation, anAgentNode, interactionsWith } from './conversation.fixture.ts'
import type { ConversationState } from './conversation-state.ts'

/**
 * The root's end at 2000 is the mark for the child's result: one from 2000 counts as taken up, one
 * from 2001 doesn't. With empty timings the mark falls to 0.
 */
const ended = aConversation({ status: 'completed', turnTimings: { t1: { status: 'completed', completedAt: 2000 } } })

test.each<[AgentTreeStatus, Partial<ConversationState>, Partial<AgentTreeNode>]>([
  ['stopping', { status: 'stopping' }, { waitingInput: true }],
  ['waiting_input', { status: 'running' }, { waitingInput: true }],
  ['waiting_input', { interactions: interactionsWith(aHitlRecord({ status: 'uncertain' })) }, {}],
  ['running', { status: 'running' }, { status: 'running' }],
  ['children_running', { status: 'failed' }, { status: 'stopping' }],
  ['interrupted', { status: 'interrupted' }, { status: 'failed' }],
  ['partial_failed', {}, { status: 'failed' }],
  ['awaiting_summary', {}, { status: 'idle' }],
  ['awaiting_summary', {}, { lastCompletedAt: 2001 }],
  ['awaiting_summary', {}, { lastCompletedAt: 0 }],
  ['awaiting_summary', { turnTimings: {} }, {}],
  ['completed', {}, { lastCompletedAt: 2000 }],
])('the tree is %s with the root %j and the child %j', (expected, root, child) => {
  expect(agentTreeStatus({ ...ended, ...root }, [anAgentNode(child)])).toBe(expected)
})

test('a tree that failed to load is unavailable, unless it is being stopped', () => {
  // The root is running here, so the failed load outranks an active status and yields only to
  // stopping.
  expect(agentTreeStatus({ ...ended, status: 'running' }, [], true)).toBe('unavailable')
  expect(agentTreeStatus({ ...ended, status: 'stopping' }, [], true)).toBe('stopping')
})
