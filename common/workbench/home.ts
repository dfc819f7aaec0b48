import type { AttachmentInput } from '../files/index.ts'
import type { AgentEffort, ExecutionPermission } from '../settings/index.ts'

/** A task started from the home page. */
export interface HomeSubmission {
  /** A UUID. However often a key is submitted, its task is sent once. */
  key: string
  /** The account's. */
  revision: number
  projectId: string | null
  /** Without a project: the folder whose project is found or created. */
  path?: string
  text: string
  files: AttachmentInput[]
  permission: ExecutionPermission
  permissionConfirmed?: boolean
  effort?: AgentEffort
  model?: string
}

export interface HomeSubmissionRecord {
  key: string
  /** Follows the session when it gets its thread. */
  sessionId: string
  projectId: string
  /** `prepared` is stored before anything is sent. The window is told `uncertain` in its place. */
  status: 'prepared' | 'accepted' | 'failed' | 'uncertain'
  message?: string
}

export interface HomeProjectSummary {
  sessionCount: number
  /** Unix seconds. */
  lastActivityAt: number | null
  runningCount: number
  waitingCount: number
  failedCount: number
}
