import type { BrowserTaskRecord } from '../../../common/browser/index.ts'
import type { AgentReadState, AgentSymbol, ContextUsage } from '../../../common/conversation/index.ts'
import type { EditRecoveryDocuments } from '../../../common/files/index.ts'
import type { SidebarPreferences } from '../../../common/projects/index.ts'
import type { PlanTurnEvent, RemoteAttachment } from '../../../common/remote/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type {
  AppsLayout,
  AttentionRecord,
  ExecutionReceipt,
  FileTreeView,
  SessionRow,
} from '../../../common/workbench/index.ts'
import { type ForkState, isIncompleteFork, type ThreadOrigin } from '../copies/fork-records.ts'
import type { PlanRunRecord } from '../plans/remote-task-record.ts'
import type { SendingState } from '../queue/index.ts'

type BySession<T> = Record<string, T>

/** Lets a task list name a session without asking the runtime. */
export interface TaskDirectoryEntry {
  readonly name: string
  readonly projectId: string | null
  readonly projectName: string
  readonly archived: boolean
}

/** All that is stored for an account beside the runtime's own history. What is optional is created on first use. */
export interface DesktopState extends SendingState, ForkState {
  version: 1
  /** The folders of older versions have become projects. */
  migrated: boolean
  /** Its open session was archived, restored or deleted, so its only other session isn't opened by itself. */
  emptyProjectId?: string
  attention: BySession<AttentionRecord>
  /** The waiting attention id that the user has seen. */
  waitingSeen?: BySession<string>
  taskDirectory?: BySession<TaskDirectoryEntry>
  sessionExecutions?: BySession<ExecutionReceipt>
  /** Each by the sub-agent's thread id. */
  agentReads?: BySession<Record<string, AgentReadState>>
  agentSymbols?: BySession<Record<string, AgentSymbol>>
  browserTasks: BySession<BrowserTaskRecord>
  browserRecents: unknown[]
  /** Those that the cloud started, by execution id. */
  planRuns?: Record<string, PlanRunRecord>
  planEvents?: Record<string, PlanTurnEvent>
  /** By document id. */
  remoteMessageAttachments?: Record<string, RemoteAttachment[]>
  /** Only a cloud computer keeps it, for a session that is read while it isn't open. */
  remoteContextUsage?: BySession<ContextUsage & { turnId: string | null }>
  /** By project id. */
  fileViews: Record<string, FileTreeView>
  /** The editor's unsaved documents, by project id. */
  recovery: Record<string, EditRecoveryDocuments>
  /** By `no-project` or `project:<id>`. */
  appsLayouts?: Record<string, AppsLayout>
  sidebarPreferences?: SidebarPreferences
}

export function emptyDesktopState(): DesktopState {
  return {
    browserTasks: {},
    browserRecents: [],
    interactions: {},
    userMessages: {},
    historyAttachmentOwners: {},
    replacedEmptySessions: {},
    fileViews: {},
    managedAttachments: {},
    composers: {},
    historyAttachments: {},
    attention: {},
    version: 1,
    projectId: null,
    sessionId: null,
    drafts: {},
    locals: [],
    pins: {},
    pending: {},
    migrated: false,
    recovery: {},
  }
}

export function setReceipt(data: DesktopState, sessionId: string, receipt: ExecutionReceipt): void {
  data.sessionExecutions ??= {}
  data.sessionExecutions[sessionId] = receipt
}

export function setDirectoryEntry(data: DesktopState, sessionId: string, entry: TaskDirectoryEntry): void {
  data.taskDirectory ??= {}
  data.taskDirectory[sessionId] = entry
}

export function updateLocalSession(data: DesktopState, sessionId: string, changes: Partial<SessionRow>): void {
  data.locals = data.locals.map(row => (row.id === sessionId ? { ...row, ...changes } : row))
}

/** Without opening the project's only other session in place of the one that has left. */
export function clearSelectedSession(data: DesktopState): void {
  data.sessionId = null
  data.emptyProjectId = data.projectId ?? undefined
}

export function findDraftSession(data: DesktopState, sessionId: string) {
  return data.locals.find(({ id, draft }) => draft && id === sessionId)
}

export function isArchivedSession({ locals, taskDirectory }: DesktopState, sessionId: string): boolean {
  return taskDirectory?.[sessionId]?.archived || locals.some(({ id, archived }) => archived && id === sessionId)
}

/** The id by which a session goes now, for a caller that may still know it by its draft's. */
export function currentSessionId({ remoteAliases = {} }: DesktopState, sessionId: string): string {
  const met = new Set<string>()
  let id = sessionId
  while (Object.hasOwn(remoteAliases, id) && !met.has(id)) {
    met.add(id)
    id = remoteAliases[id] ?? id
  }
  return id
}

/** By the present id of each session: those that it had before its first message. */
export function formerSessionIds(data: DesktopState): Map<string, string[]> {
  const formerIds = new Map<string, string[]>()
  for (const former of Object.keys(data.remoteAliases ?? {})) {
    const id = currentSessionId(data, former)
    formerIds.set(id, [...(formerIds.get(id) ?? []), former])
  }
  return formerIds
}

/** Whether a thread that the runtime knows is no session of the user's. Every list asks this. */
export function isHiddenThread(data: DesktopState, thread: ListedThread): boolean {
  const isReplaced = Object.hasOwn(data.replacedEmptySessions, thread.id)
  return isReplaced || isIncompleteFork(data, thread) || isAbandonedThread(data, thread)
}

type ListedThread = ThreadOrigin & Partial<Pick<RuntimeThread, 'name' | 'preview' | 'createdAt' | 'updatedAt'>>

/** A kill came between the thread's start and the save that gives it to its session, which still has the message. */
function isAbandonedThread(data: DesktopState, { id, name, preview, createdAt, updatedAt }: ListedThread): boolean {
  return name === '' && preview === '' && updatedAt === createdAt && !Object.hasOwn(data.composers, id)
}
