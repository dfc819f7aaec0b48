import type { FileChange, TurnStatus } from '../runtime/index.ts'
import type { Deliverable } from './display-item.ts'

export type FileAvailability =
  | 'readable'
  | 'outside_project'
  /** It exists, but isn't a regular file that can be read. */
  | 'unavailable'
  | 'missing'
  /** The change didn't complete. */
  | 'failed'
  | 'deleted'

/** The item in which something happened, and the name of the agent that did it. */
export interface SummarySource {
  threadId: string
  turnId: string
  itemId: string
  name: string
}

export interface DeliverableEntry extends Deliverable {
  availability: FileAvailability
  source: SummarySource
}

export interface FileOperationRecord {
  source: SummarySource
  /** As the runtime reported it. The paths in `change` are resolved. */
  originalPath: string
  change: FileChange
  /** Of the item, or `unknown`. */
  status: string
}

/** A file that the root or a child touched in one root turn, under its path after all moves. */
export interface TurnFileRecord {
  path: string
  /** The path to open; null unless it is readable. */
  target: string | null
  availability: FileAvailability
  operations: FileOperationRecord[]
  /** Touched more than once, or not readable. */
  needsReview: boolean
}

export interface ChildTurnSummary {
  threadId: string
  turnId: string
  name: string
  agentPath: string
  status: TurnStatus
  /** The first message that the child got in this turn. */
  scope: string
  /** Its last message. */
  conclusion: string
  error?: string
  deliverables: DeliverableEntry[]
  /** The paths of the root turn's file records that this turn touched. */
  files: string[]
  verification: 'pending_root_review' | 'read_by_root' | 'registered_by_root'
}

/** An item of the root's turn that is about a child. */
export interface InteractionRef {
  threadId: string
  itemId: string
  /** The collaboration tool, the kind of the activity, or `readSummary`. */
  kind: string
  /** Of the item, or `unknown`. */
  status: string
}

/** A child that worked for a root turn or was addressed in it. */
export interface TurnParticipant {
  threadId: string
  name: string
  agentPath: string
  childTurnIds: string[]
  interactionRefs: InteractionRef[]
  outputPaths: string[]
  /** False while one of its records is missing or in progress. */
  outputsComplete: boolean
  /** Of its last turn; `interacted` without one. */
  status: TurnStatus | 'interacted'
}

export interface RootTurnSummary {
  rootThreadId: string
  rootTurnId: string
  /** The snapshot's. */
  revision: number
  complete: boolean
  issues: string[]
  children: ChildTurnSummary[]
  participants: TurnParticipant[]
  files: TurnFileRecord[]
  /** The root turn has ended, though a child's turn isn't completed or hasn't been reviewed. */
  pendingSummary: boolean
}

/** What the sub-agents did, rebuilt from the runtime's history. */
export interface SubAgentSummarySnapshot {
  rootThreadId: string
  /** Raised only when a rebuilt summary differs from the one before. */
  revision: number
  syncing: boolean
  complete: boolean
  /** For the user: what couldn't be read. */
  issues: string[]
  /** Only turns with children, participants or issues. */
  turns: RootTurnSummary[]
}
