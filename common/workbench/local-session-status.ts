import {
  type AgentTreeNode,
  agentTreeStatus,
  type ConversationState,
  isActiveStatus,
  isRecovering,
} from '../conversation/index.ts'
import { isHitlOpen } from '../questions/index.ts'
import type { AttentionRecord, CancelRequest, ExecutionReceipt, Freshness, TurnOutcome } from './execution-receipt.ts'
import { isSettledStatus, kindOfRawStatus, type SessionStatusInfo, type SessionStatusKind } from './session-status.ts'

/** All that this computer knows about one of its sessions. */
export interface SessionFacts {
  /** Absent unless the session is open. */
  connection?: {
    state: ConversationState
    executionRequestId?: string | null
    agentTree?: { nodes: readonly AgentTreeNode[]; loadFailed: boolean }
  }
  receipt?: ExecutionReceipt
  attention?: Pick<AttentionRecord, 'kind'>
  /** The status that a list gave, for when nothing else is known. */
  fallbackStatus?: string
  draft?: boolean
  /** The session has a waiting attention id. Without an approval or a question, the browser is what waits. */
  hasWaitingAttention?: boolean
  unread?: boolean
}

/** Without `source` and `version`, which belong to whoever hands the records out. */
export function deriveSessionStatus(facts: SessionFacts): SessionStatusInfo {
  const { connection, receipt } = facts
  const nodes = connection?.agentTree?.nodes ?? []
  const turnId = connection?.state.turnId ?? receipt?.turnId
  const rawStatus = rawStatusOf(facts)
  const known = {
    turnId,
    requestId: receipt?.requestId,
    waitingReason: waitingReasonOf(facts),
    lastOutcome: lastOutcomeOf(facts),
    cancelRequest: currentCancelRequest(facts, turnId),
    hasRunningChildren: nodes.some(({ status }) => isActiveStatus(status)),
    hasFailedChildren: nodes.some(({ status }) => status === 'failed'),
    unread: facts.unread ?? false,
  }
  return { kind: kindOf(facts, rawStatus, known), freshness: freshnessOf(facts, rawStatus, known), ...known }
}

/** What the current turn itself waits for. */
export function turnWaitingKind(state: ConversationState): 'approval' | 'answer' | undefined {
  if (!state.turnId || !isActiveStatus(state.status)) return undefined
  if (state.approvals.length > 0) return 'approval'
  const questions = Object.values(state.interactions?.hitl ?? {})
  return questions.some(record => record.turnId === state.turnId && isHitlOpen(record)) ? 'answer' : undefined
}

type Known = Omit<SessionStatusInfo, 'kind' | 'freshness'>

function waitingReasonOf({ connection, hasWaitingAttention }: SessionFacts): Known['waitingReason'] {
  const ofTurn = connection && turnWaitingKind(connection.state)
  if (ofTurn) return ofTurn
  if (hasWaitingAttention) return 'browser'
  return connection?.agentTree?.nodes.some(node => node.waitingInput) ? 'answer' : undefined
}

function rawStatusOf({ connection, receipt, fallbackStatus }: SessionFacts): string | undefined {
  const stored = receipt?.phase ?? fallbackStatus
  if (!connection) return stored
  const { state, agentTree } = connection
  // A connection that broke in the middle of a turn says "failed", but nobody knows that the turn did.
  if (receipt?.freshness === 'stale' && state.status === 'failed' && isActiveStatus(receipt.phase)) return receipt.phase
  if (!agentTree) return state.status === 'idle' ? stored : state.status

  // What an earlier turn left unanswered doesn't make the session wait.
  const root = turnWaitingKind(state) ? state : { ...state, approvals: [], interactions: undefined }
  return agentTreeStatus(root, agentTree.nodes, agentTree.loadFailed)
}

function lastOutcomeOf({ receipt, attention }: SessionFacts): TurnOutcome | undefined {
  if (!receipt) return attention && { kind: attention.kind }
  return receipt.lastOutcome?.turnId === receipt.turnId ? receipt.lastOutcome : undefined
}

function currentCancelRequest({ connection, receipt }: SessionFacts, turnId?: string): CancelRequest | undefined {
  const request = receipt?.cancelRequest
  const requestId = connection?.executionRequestId
  const isOfTurn = !request?.turnId || request.turnId === turnId
  const isOfExecution = !request?.requestId || !requestId || request.requestId === requestId
  return isOfTurn && isOfExecution ? request : undefined
}

function kindOf({ receipt, draft }: SessionFacts, rawStatus: string | undefined, known: Known): SessionStatusKind {
  const { cancelRequest, lastOutcome } = known
  if (cancelRequest && cancelRequest.status !== 'confirmed' && !endedBeforeStop(known)) return 'cancelling'
  if (known.waitingReason) return 'waiting'

  const isAtRest = rawStatus === 'idle' || isSettledStatus(rawStatus)
  if (lastOutcome && isAtRest && !known.hasRunningChildren) return lastOutcome.kind
  if (rawStatus === 'idle') return receipt?.empty || draft ? 'idle' : (lastOutcome?.kind ?? 'ready')
  return rawStatus === 'cancelled' ? 'cancelled' : kindOfRawStatus(rawStatus)
}

function freshnessOf({ connection, receipt }: SessionFacts, rawStatus: string | undefined, known: Known): Freshness {
  const isSettled = endedBeforeStop(known) && !known.hasRunningChildren && !known.waitingReason
  if (known.cancelRequest?.status === 'uncertain' && !isSettled) return 'uncertain'

  const runsUnobserved = !connection && (isActiveStatus(rawStatus) || rawStatus === 'active')
  if (runsUnobserved || rawStatus === 'unavailable' || isRecovering(connection?.state.recovery)) return 'stale'
  return receipt?.freshness ?? 'confirmed'
}

/** The turn that was to be stopped came to its own end. */
function endedBeforeStop({ lastOutcome, cancelRequest }: Known): boolean {
  const endedByItself = lastOutcome?.kind === 'completed' || lastOutcome?.kind === 'failed'
  return endedByItself && lastOutcome.turnId === cancelRequest?.turnId
}
