import type {
  AgentTreeView,
  ConversationState,
  RecoveryRecord,
  SessionInteractions,
  TurnInput,
  UserMessageRecord,
} from '../../../common/conversation/index.ts'
import type { AttachmentInput, StagedAttachment } from '../../../common/files/index.ts'
import type { RemotePermission } from '../../../common/remote/index.ts'
import type { ProjectRecord, TurnReceipt } from '../../../common/runtime/index.ts'
import type { AgentEffort, AgentPolicy, ExecutionPermission } from '../../../common/settings/index.ts'
import type {
  ComposerQueue,
  HomeSubmissionRecord,
  SessionDraft,
  SessionRow,
  TopicFiles,
} from '../../../common/workbench/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import type { Emitter } from '../../../lib/pure/emitter.ts'
import type { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { AttachedRecovery, CloudPermission, RecoverableConnection, SendHooks } from '../../agent/index.ts'
import type { SessionEvents } from '../session-dependencies.ts'

/** What sending uses of an agent connection. */
export interface SendingConnection extends RecoverableConnection {
  readonly state: ConversationState
  readonly projectId: string | null
  readonly selectedModel: string | undefined
  readonly connected: boolean
  readonly waitingHitl: boolean
  readonly userMessages: Record<string, UserMessageRecord>
  permission: ExecutionPermission
  cloudPermission?: CloudPermission
  start(input: TurnInput, hooks?: SendHooks): Promise<unknown>
  steer(input: TurnInput, hooks?: SendHooks): Promise<unknown>
  checkMessageReceipt(clientUserMessageId: string): Promise<TurnReceipt>
  modelStatus(): Promise<unknown>
  selectModel(model: string): Promise<unknown>
  addAttachment(input: AttachmentInput): Promise<StagedAttachment>
  restoreAttachments(attachments: StagedAttachment[]): Promise<unknown>
  renameThread(name: string): Promise<unknown>
  /** Publishes its state. */
  changed(): void
  close(): Promise<unknown>
}

type BySession<T> = Record<string, T>

interface RemoteOptions {
  effort: AgentEffort
  permission: RemotePermission
}

/** What sending reads and writes of the account's stored state. What is optional is created on first use. */
export interface SendingState {
  projectId: string | null
  sessionId: string | null
  locals: Readonly<SessionRow>[]
  drafts: BySession<SessionDraft>
  composers: BySession<ComposerQueue>
  interactions: BySession<SessionInteractions>
  userMessages: BySession<Record<string, UserMessageRecord>>
  /** Marks an unconfirmed send. Only older state files have any. */
  pending: BySession<unknown>
  attention: BySession<unknown>
  pins: BySession<boolean>
  browserTasks: BySession<{ tabs: readonly unknown[] }>
  managedAttachments: Record<string, StagedAttachment>
  historyAttachments: Record<string, StagedAttachment>
  historyAttachmentOwners: Record<string, string[]>
  replacedEmptySessions: BySession<string>
  homeSubmissions?: Record<string, HomeSubmissionRecord>
  topicFiles?: BySession<TopicFiles>
  taskRecoveries?: BySession<RecoveryRecord>
  taskDirectory?: BySession<unknown>
  sessionExecutions?: BySession<unknown>
  userMessageTimes?: BySession<number>
  agentPolicies?: BySession<AgentPolicy>
  agentReads?: BySession<object>
  agentSymbols?: BySession<object>
  cloudQueues?: BySession<true>
  remoteAliases?: BySession<string>
  remoteSessionOptions?: BySession<RemoteOptions>
  /** By document id. */
  remoteMessageOptions?: Record<string, RemoteOptions>
}

/** What the queue is handed of the session manager. `owner` and `data` are replaced when the account changes. */
export interface QueueHost {
  readonly owner: string
  readonly data: SendingState
  readonly projects: readonly ProjectRecord[]
  /** The session list that the window is shown. */
  sessions: SessionRow[]
  /** It shows the recycle bin. */
  readonly archived: boolean
  /** The connections of the sessions that were opened. */
  readonly runtimes: Map<string, SendingConnection>
  readonly recoveries: Map<SendingConnection, AttachedRecovery>
  /** Every stop raises its session's number, so that a send that waits meanwhile can tell. */
  readonly stopVersions: Map<string, number>
  /** Whether the remote side that feeds a session's queue may still send. */
  readonly cloudQueueAccess: Map<string, () => boolean>
  /** Everything that changes sessions runs on it, one thing at a time. */
  readonly queue: SerialQueue
  readonly events: Emitter<SessionEvents>
  readonly clock: Clock
  newId(): string
  /** Returns the signed-in account's key, and also requires a verified runtime. */
  authorize(): Promise<string>
  localAuthorize(): Promise<string>
  persist(): Promise<void>
  list(): Promise<unknown>
  getRuntime(sessionId: string, allowOtherProject?: boolean, model?: string): Promise<SendingConnection>
  agentTreeOf(sessionId: string): Pick<AgentTreeView, 'nodes' | 'error'> | undefined
  waitingAttention(sessionId: string): string | undefined
}
