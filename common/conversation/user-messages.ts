import type { MessageAttachment, MessageImage } from '../files/index.ts'
import type { AgentEffort } from '../settings/index.ts'
import type { DisplayItem } from './display-item.ts'

/** In UTF-16 code units. */
export const maxMessageLength = 50_000

/** What starts a turn or steers the running one. */
export interface TurnInput {
  text: string
  /** The ids of staged attachments. */
  attachments: string[]
  /** Ignored by a steer. */
  effort?: AgentEffort
  model?: string
  /** The id by which the message is recognised in the runtime's history. */
  clientUserMessageId?: string
}

export type PendingSteerStatus = 'sending' | 'accepted' | 'uncertain' | 'interrupted'

/** A message sent into a running turn, which the agent hasn't taken up yet. */
export interface PendingSteer {
  turnId: string
  /** Milliseconds since the epoch. */
  sentAt: number
  status: PendingSteerStatus
  images: MessageImage[]
}

export interface PendingSteerItem {
  /** A user message with the id `pending-steer:<client id>`. */
  item: DisplayItem
  status: PendingSteerStatus
}

/** Marks a message that the desktop sent in the user's name. It is never shown as theirs. */
export interface InternalControl {
  source: 'browser_resume'
  visibility: 'internal_control'
  operationId: string
  attemptId: string
  status: 'sending' | 'accepted' | 'rejected' | 'uncertain'
}

/** A message sent from this computer, as the user wrote it. Kept by its client message id. */
export interface UserMessageRecord {
  text: string
  attachments: MessageAttachment[]
  pendingSteer?: PendingSteer
  internalControl?: InternalControl
}
