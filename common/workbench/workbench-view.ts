import type { AgentTreeView, ConversationState, PendingSteerItem } from '../conversation/index.ts'
import type { ProjectRecord } from '../runtime/index.ts'
import type { AgentPolicy } from '../settings/index.ts'
import type { ComposerQueue, SessionDraft } from './composer.ts'
import type { ForkSource, SessionRow } from './session-row.ts'

/** The selected project and its open session: all that the workspace draws. */
export interface WorkbenchView {
  /** Archived ones too, in the user's order. */
  projects: ProjectRecord[]
  projectId: string | null
  /** Of the selected project. */
  sessions: SessionRow[]
  nextCursor: string | null
  /** `sessions` shows the recycle bin. */
  archived: boolean

  /** The open session, which all that follows is about. */
  sessionId: string | null
  /** Null while it has no connection. */
  state: ConversationState | null
  sessionLoadError?: string
  hasMoreHistory: boolean
  draft: SessionDraft
  composer: ComposerQueue
  /** Those of the current turn, oldest first. */
  pendingSteers: PendingSteerItem[]
  /** Of any turn. */
  hasUnresolvedSteer: boolean
  agentTree?: AgentTreeView
  executionPolicy?: AgentPolicy
  forkSource?: ForkSource
}

/** The result of a request that neither describes an open session nor changes the selection. */
export interface HomeView {
  /** Without the archived ones. */
  projects: ProjectRecord[]
  /** Null but for `homeSnapshot`, which proposes one. */
  projectId: string | null
  /** Empty but for `homeRecent`. */
  sessions: SessionRow[]
  nextCursor: null
  archived: false
  sessionId: null
  state: null
  draft: SessionDraft
}
