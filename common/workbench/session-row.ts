import type { SessionStatusInfo } from './session-status.ts'

/** The project files that the user has tied to a session. */
export interface TopicFiles {
  revision: number
  /** Relative to the project's folder. */
  paths: string[]
}

/** The session that a copy was made from, as it was then. */
export interface ForkSource {
  sessionId: string
  name: string
  projectId: string
  lastTurnId: string
  /** Milliseconds since the epoch. */
  createdAt: number
  operationId: string
}

/** `forked`: the copy's thread exists, but the desktop's part of it isn't finished. */
export type ForkStatus = 'prepared' | 'uncertain' | 'forked' | 'completed' | 'failed'

/** The copying of a session. Asking again with its `operationId` goes on with it and never makes a second copy. */
export interface ForkOperation {
  operationId: string
  sourceSessionId: string
  projectId: string
  /** The copy's, once it is known for certain. */
  sessionId?: string
  name: string
  status: ForkStatus
  /** For the user, until it is completed. */
  message?: string
}

/** A session in a list. What is optional is added when the row is handed to the window. */
export interface SessionRow {
  /** The thread id, or `draft:<uuid>` before the first turn. */
  id: string
  projectId: string | null
  name: string
  preview: string
  /** Unix seconds. */
  updatedAt: number
  archived: boolean
  /** A raw word of the connection, the runtime or another computer. `describeSessionStatus` reads it. */
  status: string
  /** It has no thread yet. */
  draft?: boolean
  pinned?: boolean
  statusInfo?: SessionStatusInfo
  /** Of what the user has yet to see. */
  attentionId?: string
  /** The same id, when that is a completed turn. */
  completionId?: string
  browserTabCount?: number
  topicFiles?: TopicFiles
  /** On a copy. */
  forkSource?: ForkSource
  /** On a session of which a copy is unfinished. */
  forkOperation?: ForkOperation
}

export interface SidebarPage {
  projectId: string
  archived: boolean
  /** Trimmed and in lower case. */
  search: string
  sessions: SessionRow[]
  nextCursor: string | null
  /** Only once the whole list is known. */
  total?: number
}

export function isDraftSessionId(sessionId: string): boolean {
  return sessionId.startsWith('draft:')
}
