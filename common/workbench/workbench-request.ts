import type { ApprovalInput } from '../conversation/index.ts'
import type { AttachmentInput } from '../files/index.ts'
import type { ProjectPatch, SidebarPreferences } from '../projects/index.ts'
import type { HitlAction, HitlReconcileAction } from '../questions/index.ts'
import type { ComposerOperation, ComposerQueue } from './composer.ts'
import type { HomeProjectSummary, HomeSubmission, HomeSubmissionRecord } from './home.ts'
import type { CloudFileReference, FileDraftNavigation } from './reference-lines.ts'
import type { ForkOperation, SessionRow, SidebarPage } from './session-row.ts'
import type { HomeView, WorkbenchView } from './workbench-view.ts'

// `revision` is the account's, as the window saw it when the user acted. Only in `composer` is it the queue's.

type ComposerRequest =
  /** `expectedText` is the text that the change was made to: it fails when another field has written since. */
  | { kind: 'draft'; sessionId: string; text?: string; expectedText?: string; expanded?: Record<string, boolean> }
  | { kind: 'send'; sessionId: string }
  | { kind: 'composer'; sessionId: string; revision: number; operation: ComposerOperation }
  /** Adds a line to the draft that refers to a file of the project. */
  | { kind: 'agentReference'; sessionId: string; path: string; expectedText?: string }
  | { kind: 'cloudFileDraft'; revision: number; reference: CloudFileReference }
  | { kind: 'attachment'; sessionId: string; input: AttachmentInput }
  | { kind: 'attachmentRemove'; sessionId: string; id: string }

type ConversationRequest =
  | { kind: 'stop'; sessionId: string }
  | { kind: 'approve'; sessionId: string; input: ApprovalInput }
  /** With an `agentThreadId` it is refused: only the root agent talks to the user. */
  | { kind: 'hitl'; sessionId: string; action: HitlAction | HitlReconcileAction; agentThreadId?: string }
  | {
      kind: 'asyncAnswer'
      sessionId: string
      itemId: string
      operation: 'draft' | 'submit' | 'reconcile'
      answers?: string[]
    }
  | { kind: 'historyMore'; sessionId: string }
  /** Loads the history around the navigation entry `id`. */
  | { kind: 'historyJump'; sessionId: string; id: string }
  /** Selects a sub-agent, or none, whose messages then count as read. Not `observed` only ends that. */
  | { kind: 'agentView'; sessionId: string; threadId: string | null; observed: boolean }
  | { kind: 'agentHistory'; sessionId: string; threadId: string }
  | { kind: 'taskReconnect'; sessionId: string }

type ProjectRequest =
  | { kind: 'projectSelect'; id: string | null }
  /** However often a `key` is sent, one project is created. */
  | { kind: 'projectCreate'; path: string; name?: string; key: string }
  | ({ kind: 'projectUpdate'; id: string } & ProjectPatch)
  | { kind: 'projectMove'; id: string; beforeId: string | null }

/** Without a `projectId`, the selected project is meant. */
type SessionRequest =
  /** With a project, a session that isn't archived is meant. Null also takes one that is. */
  | { kind: 'sessionOpen'; id: string; projectId?: string; archived?: boolean | null; revision?: number }
  | { kind: 'sessionNew'; projectId?: string; revision?: number }
  | { kind: 'sessionArchive'; id: string; archived: boolean; projectId?: string; revision?: number }
  | { kind: 'sessionPin'; id: string; pinned: boolean; projectId?: string }
  | { kind: 'sessionRename'; id: string; name: string; projectId?: string; revision?: number }
  | { kind: 'sessionDelete'; id: string; projectId?: string; revision?: number }
  | { kind: 'sessionDismissFailure'; id: string; projectId?: string }
  /** `completionId` may be any attention id of the session. */
  | { kind: 'sessionSeen'; id: string; completionId: string }
  | { kind: 'sessionFork'; operationId: string; sourceSessionId: string; projectId: string; revision: number }
  /** Finds the session that the copy `id` was made from. */
  | { kind: 'sessionSource'; id: string; projectId: string; revision: number }
  | { kind: 'topicFiles'; id: string; projectId: string; expectedRevision: number; paths: string[] }

type ListRequest =
  | { kind: 'snapshot' }
  | { kind: 'sessions'; search?: string; archived?: boolean; cursor?: string }
  | {
      kind: 'sidebarSessions'
      revision: number
      projectId: string
      archived: boolean
      search?: string
      cursor?: string
      limit?: number
    }
  /** Without a `value` it only reads. */
  | { kind: 'sidebarPreferences'; revision: number; value?: SidebarPreferences }

type HomeRequest =
  | { kind: 'homeSnapshot' }
  | { kind: 'homeProjectSummaries'; revision: number }
  | { kind: 'homeRecent'; projectId: string }
  | ({ kind: 'homeSubmit' } & HomeSubmission)
  | { kind: 'homeReceipt'; key: string; revision: number }
  | { kind: 'homeOpen'; id: string; revision: number }

export type WorkbenchRequest =
  ComposerRequest | ConversationRequest | ProjectRequest | SessionRequest | ListRequest | HomeRequest

export type WorkbenchKind = WorkbenchRequest['kind']
export type WorkbenchRequestOf<Kind extends WorkbenchKind> = Extract<WorkbenchRequest, { kind: Kind }>

interface OwnResults {
  /** A `HomeView` when no session is open to take the reference. */
  cloudFileDraft: (WorkbenchView | HomeView) & { fileDraft: FileDraftNavigation }
  sessionFork: WorkbenchView & { sessionFork: ForkOperation }
  /** Without `sourceSession` when the source is gone. */
  sessionSource: HomeView & { sourceSession?: SessionRow }
  sidebarSessions: HomeView & { sidebarPage: SidebarPage }
  sidebarPreferences: HomeView & { sidebarPreferences: SidebarPreferences }
  /** `composer` holds the user's defaults. */
  homeSnapshot: HomeView & { composer: ComposerQueue }
  /** By project id. */
  homeProjectSummaries: HomeView & { homeProjectSummaries: Record<string, HomeProjectSummary> }
  homeRecent: HomeView
  homeSubmit: HomeView & { homeSubmission: HomeSubmissionRecord }
  /** Without `homeSubmission` when the key is unknown. */
  homeReceipt: HomeView & { homeSubmission?: HomeSubmissionRecord }
}

/** The kinds whose result is the plain `WorkbenchView`. */
export type WorkbenchViewKind = Exclude<WorkbenchKind, keyof OwnResults>

export type WorkbenchResults = OwnResults & Record<WorkbenchViewKind, WorkbenchView>
