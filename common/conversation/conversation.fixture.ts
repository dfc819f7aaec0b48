/*
 * Builds ready-made conversation objects for tests: the caller gives what a test depends on, and
 * defaults fill the rest. The defaults refer to one another, with thread `s1`, its turn `t1` and
 * an agent `child` under `s1`, so that pieces from different builders fit together. Where partial
 * fields are taken, they are spread last and shallowly: a nested object or list replaces the
 * default whole.
 */
import type { HitlQuestionRecord } from '../questions/index.ts'
import type { AgentTreeNode, AgentTreeView } from './agent-tree.ts'
import type { ApprovalRequest } from './approvals.ts'
import { type ConversationState, defaultConversationState } from './conversation-state.ts'
import type { DisplayItem } from './display-item.ts'
import { emptyInteractions, type SessionInteractions } from './interactions.ts'
import type { RecoveryRecord } from './recovery-record.ts'
import type { TurnGroup } from './turn-groups.ts'

/**
 * The part of the id before the colon names the turn. Two items left with the default share an id,
 * and `collectFileChanges` would keep only the later one.
 */
export function anItem(fields: Partial<DisplayItem> = {}): DisplayItem {
  return { id: 't1:answer', type: 'agentMessage', text: '分析完成。', status: 'completed', ...fields }
}

export function aUserMessage(fields: Partial<DisplayItem> = {}): DisplayItem {
  return anItem({ id: 't1:request', type: 'userMessage', text: '分析这份数据', ...fields })
}

/** A request and its answer, unless `items` says otherwise. */
export function aTurn(fields: Partial<TurnGroup> = {}): TurnGroup {
  const { id = 't1', items = [aUserMessage({ id: `${id}:request` }), anItem({ id: `${id}:answer` })] } = fields
  // `patches` and `firstResponse` are derived from `items` by the same rules as in `groupTurns`,
  // so a turn given other items stays consistent unless the caller overrides them too.
  return {
    id,
    items,
    patches: items.filter(({ type }) => type === 'fileChange'),
    firstResponse: items.find(({ type }) => type !== 'userMessage')?.id,
    status: 'completed',
    settled: true,
    partial: false,
    ...fields,
  }
}

export function aConversation(fields: Partial<ConversationState> = {}): ConversationState {
  const workspace = { path: '/projects/rna-seq', name: 'rna-seq', entries: [] }
  return { ...defaultConversationState(), workspace, threadId: 's1', modelReady: true, ...fields }
}

export function interactionsWith(...questions: HitlQuestionRecord[]): SessionInteractions {
  // Of two records with the same key, the later one remains.
  return { ...emptyInteractions(), hitl: Object.fromEntries(questions.map(record => [record.key, record])) }
}

export function anApproval(fields: Partial<ApprovalRequest> = {}): ApprovalRequest {
  return {
    id: 1,
    method: 'item/commandExecution/requestApproval',
    title: '命令执行审批',
    content: { command: 'pip install scanpy', cwd: '/projects/rna-seq' },
    detail: '',
    decisions: ['accept', 'decline', 'cancel'],
    ...fields,
  }
}

/**
 * The deadline lies three minutes after the start, and `isRecovering` holds for the default phase.
 */
export function aRecovery(fields: Partial<RecoveryRecord> = {}): RecoveryRecord {
  return {
    id: 'recovery',
    generation: 1,
    threadId: 's1',
    turnId: 't1',
    manual: false,
    phase: 'waiting',
    attempt: 0,
    startedAt: 0,
    deadline: 180_000,
    ...fields,
  }
}

export function anAgentNode(fields: Partial<AgentTreeNode> = {}): AgentTreeNode {
  return {
    threadId: 'child',
    parentThreadId: 's1',
    agentPath: '/root/quality',
    displayName: '质量控制',
    updatedAt: 1000,
    activeTurnId: null,
    status: 'completed',
    waitingInput: false,
    unread: 0,
    lastActivityAt: 1000,
    lastCompletedAt: 1000,
    preview: '',
    hasMoreHistory: false,
    ...fields,
  }
}

/**
 * Giving `nodes` replaces the default child rather than adding to it.
 */
export function anAgentTree(fields: Partial<AgentTreeView> = {}): AgentTreeView {
  return {
    rootThreadId: 's1',
    connectionEpoch: 1,
    maxConcurrentSubagents: 10,
    symbolsByThreadId: {},
    nodes: [anAgentNode()],
    selectedThreadId: null,
    selectedState: null,
    receipts: [],
    treeStatus: 'completed',
    ...fields,
  }
}
