/*
 * Checks that a turn keeps its final answer while its sub-agents' summary is incomplete, and that
 * its patches count as partial only if the summary isn't just being read anew.
 */
import { expect, test } from 'vitest'
import { aTurn } from '../../../common/conversation/conversation.fixture.ts'
import {
  type ChildTurnSummary,
  type RootTurnSummary,
  type SubAgentSummarySnapshot,
  selectFinalAnswers,
} from '../../../common/conversation/index.ts'
import { mergeSubAgentFileChanges } from './sub-agent-changes.ts'

/**
 * A turn without children would keep its own patches and never reach the merge under test.
 */
const child: ChildTurnSummary = {
  threadId: 'quality',
  turnId: 'c1',
  name: '质量控制',
  agentPath: '/root/quality',
  status: 'completed',
  scope: '检查样本质量',
  conclusion: '可以保留。',
  deliverables: [],
  files: [],
  verification: 'read_by_root',
}

// The columns are `syncing` and the expected `patchesPartial`. Both cases have `complete` false
// and no issues, so `syncing` alone makes the difference.
test.each([
  ['is read anew', true, false],
  ['can’t be read', false, true],
])('while the summary of its sub-agents %s, a turn keeps its answer', (_case, syncing, patchesPartial) => {
  const unread = { rootThreadId: 's1', revision: 1, complete: false, issues: [] }
  const worked: RootTurnSummary = {
    ...unread,
    rootTurnId: 't1',
    children: [child],
    participants: [],
    files: [],
    pendingSummary: false,
  }
  const summary: SubAgentSummarySnapshot = { ...unread, syncing, turns: [worked] }
  const [turn] = mergeSubAgentFileChanges([aTurn()], summary)
  expect(turn && [selectFinalAnswers(turn).length, turn.patchesPartial]).toEqual([1, patchesPartial])
})
