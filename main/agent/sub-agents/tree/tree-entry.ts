/*
 * Defines what the tree holds for one child and turns it into the node that is shown. `nodeOf`
 * reads the driver's current state whenever it is called, so a node is a snapshot and goes stale
 * with the next notification.
 */
import {
  type AgentReadState,
  type AgentTreeNode,
  type ChildAgentMetadata,
  type ConversationState,
  isWaitingForInput,
} from '../../../../common/conversation/index.ts'
import type { RuntimeNotification, ServerRequest } from '../../../../common/runtime/index.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'

/** Keeps the conversation of one child. */
export interface ChildAgentDriver {
  readonly state: ConversationState
  readonly historyCursor: string | null
  notification(message: RuntimeNotification): void
  request(request: ServerRequest): void
  /** Reads the newest turn and the first page of history. Requests wait until it has ended. */
  restore(): Promise<void>
  disconnect(): void
}

export interface TreeEntry<Driver extends ChildAgentDriver = ChildAgentDriver> {
  metadata: ChildAgentMetadata
  driver: Driver
  read: AgentReadState
  /**
   * Begins with the time in the metadata and moves to the clock's time when the child changes.
   */
  updatedAt: number
}

const previewLength = 160

/**
 * Turns without an end count as 0, so `lastCompletedAt` is 0 until one has completed. The preview
 * comes from the last agent message, even if other items follow it.
 */
export function nodeOf({ metadata, driver: { state, historyCursor }, read, updatedAt }: TreeEntry): AgentTreeNode {
  const timings = Object.values(state.turnTimings ?? {})
  return {
    ...metadata,
    activeTurnId: state.turnId,
    status: state.status,
    waitingInput: isWaitingForInput(state),
    unread: read.unread.length,
    lastActivityAt: updatedAt,
    lastCompletedAt: timings.reduce((latest, { completedAt = 0 }) => Math.max(latest, completedAt), 0),
    preview: cutText(state.items.findLast(({ type }) => type === 'agentMessage')?.text ?? '', previewLength),
    hasMoreHistory: Boolean(historyCursor),
  }
}
