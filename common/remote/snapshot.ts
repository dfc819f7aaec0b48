import type {
  AgentTreeStatus,
  ApprovalRequest,
  DisplayItem,
  SessionSnapshot,
  TurnTiming,
} from '../conversation/index.ts'
import type { HitlQuestionRecord } from '../questions/index.ts'
import type { AgentEffort } from '../settings/index.ts'
import type { ComposerQueue } from '../workbench/index.ts'
import type { RemoteAttachment, RemotePermission } from './operations.ts'

export interface RemoteItem extends DisplayItem {
  /** Those that the message's operation named. */
  cloudAttachments?: RemoteAttachment[]
}

export interface RemoteComposer extends Omit<ComposerQueue, 'backup' | 'removed'> {
  /** By the id that an attachment has in a queued message. */
  attachmentSources: Record<string, RemoteAttachment>
}

export interface WorkspaceTextFile {
  name: string
  text: string
}

/** One page of a session, as its host reads it for a remote client. The answers to secret questions are blank. */
export interface RemoteSessionSnapshot extends SessionSnapshot {
  chat_controls: true
  resource_queries: true
  files_rename: true
  project_root: string
  session_id: string
  project_id: string
  status: string
  treeStatus?: AgentTreeStatus
  turn_id: string | null
  turnTimings: Record<string, TurnTiming>
  /** Oldest first. */
  items: RemoteItem[]
  /** Of the next older page. */
  next_cursor: string | null
  approvals: ApprovalRequest[]
  approval_count: number
  /** The open ones. */
  questions: HitlQuestionRecord[]
  waiting_input: boolean
  /** Only from a cloud computer. */
  composer?: RemoteComposer
  effort?: AgentEffort
  permission?: RemotePermission
  error?: string
  /** Only on the first page. */
  files?: WorkspaceTextFile[]
}

/** In place of a page or a resource that the host can't give. */
export interface UnavailableSnapshot {
  unavailable: true
  error: string
  items: []
}
