import type { ControlReceipt } from '../runtime/index.ts'
import type { AgentSymbol } from './agent-symbols.ts'
import {
  type ConversationState,
  type ConversationStatus,
  isActiveStatus,
  isWaitingForInput,
} from './conversation-state.ts'
import type { SubAgentSummarySnapshot } from './sub-agent-summary.ts'

// Times in these records are milliseconds since the epoch.

export interface ChildAgentMetadata {
  threadId: string
  /** The root thread: delegation is one level deep. */
  parentThreadId: string
  /** `/root/<name>` */
  agentPath: string
  displayName: string
  updatedAt: number
}

/** Item ids of a child's completed messages, and those of them that the user hasn't seen. */
export interface AgentReadState {
  completed: string[]
  unread: string[]
}

export interface AgentTreeNode extends ChildAgentMetadata {
  activeTurnId: string | null
  status: ConversationStatus
  waitingInput: boolean
  /** How many messages. */
  unread: number
  lastActivityAt: number
  /** The end of its last turn; 0 before the first. */
  lastCompletedAt: number
  /** The beginning of its last message. */
  preview: string
  hasMoreHistory: boolean
}

export type AgentTreeStatus =
  | ConversationStatus
  | 'unavailable'
  | 'waiting_input'
  | 'children_running'
  | 'partial_failed'
  /** A child has a result that the root hasn't taken up, or hasn't begun. */
  | 'awaiting_summary'

export interface AgentTreeView {
  rootThreadId: string
  connectionEpoch: number
  maxConcurrentSubagents: number
  summary?: SubAgentSummarySnapshot
  symbolsByThreadId: Record<string, AgentSymbol>
  /** Sorted by agent path. */
  nodes: AgentTreeNode[]
  selectedThreadId: string | null
  selectedState: ConversationState | null
  /** The last 30, oldest first. */
  receipts: ControlReceipt[]
  /** Why the tree couldn't be loaded. */
  error?: string
  treeStatus: AgentTreeStatus
}

type Root = Pick<ConversationState, 'status' | 'approvals' | 'interactions' | 'turnTimings'>
type Child = Pick<AgentTreeNode, 'status' | 'waitingInput' | 'lastCompletedAt'>

export function agentTreeStatus(root: Root, nodes: readonly Child[], loadFailed = false): AgentTreeStatus {
  if (root.status === 'stopping') return 'stopping'
  if (loadFailed) return 'unavailable'
  if (isWaitingForInput(root) || nodes.some(node => node.waitingInput)) return 'waiting_input'
  if (isActiveStatus(root.status)) return root.status
  if (nodes.some(node => isActiveStatus(node.status))) return 'children_running'
  if (root.status !== 'completed') return root.status
  if (nodes.some(node => node.status === 'failed')) return 'partial_failed'

  const timings = Object.values(root.turnTimings ?? {})
  const rootCompletedAt = timings.reduce((latest, { completedAt = 0 }) => Math.max(latest, completedAt), 0)
  return nodes.some(node => awaitsSummary(node, rootCompletedAt)) ? 'awaiting_summary' : 'completed'
}

/** Where a time is unknown, nothing shows that the root has seen the result. */
function awaitsSummary({ status, lastCompletedAt }: Child, rootCompletedAt: number): boolean {
  return status === 'idle' || (status === 'completed' && (lastCompletedAt === 0 || lastCompletedAt > rootCompletedAt))
}
