/*
 * Builds the task list of an account from its records and open sessions. candidateIds gathers ids
 * widely, the caller looks them up in the thread catalog, and taskEntries drops those that are
 * gone or archived. taskEntry turns each of the rest into an entry, with its status from
 * localStatusInfo, and whyWaiting adds the reasons where something waits.
 */
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import {
  browserWaitingReason,
  type SessionRow,
  type SessionStatusInfo,
  type SessionStatusKind,
  type TaskStatusEntry,
  turnWaitingKind,
} from '../../../common/workbench/index.ts'
import type { ThreadCatalogEntry } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import { sessionAttention, waitingAttention } from './attention.ts'
import { localStatusInfo, type StatusScope } from './project-session.ts'

/** An account that isn't loaded has no open or listed session, and no project. */
export type TaskScope = StatusScope & Pick<SessionContext, 'sessions' | 'projects'>

/** What the runtime's database, the lists and the projects hold of one session. */
interface Records {
  thread: ThreadCatalogEntry | undefined
  row: SessionRow | undefined
  /**
   * This can name a project while `project` is undefined, as happens for an account whose projects
   * aren't loaded.
   */
  projectId: string | null
  project: ProjectRecord | undefined
}

/** Without a status there is nothing to report. */
const taskStatuses: Record<SessionStatusKind, TaskStatusEntry['status'] | undefined> = {
  idle: undefined,
  ready: undefined,
  waiting: 'waiting',
  starting: 'running',
  running: 'running',
  cancelling: 'running',
  failed: 'failed',
  partial_failed: 'failed',
  completed: 'completed',
  cancelled: 'interrupted',
  interrupted: 'interrupted',
  awaiting_summary: 'interrupted',
  unknown: 'interrupted',
}

export function candidateIds({ data, sessions, runtimes }: TaskScope): string[] {
  const { attention, sessionExecutions = {}, taskDirectory = {}, agentReads = {} } = data
  const ids = new Set([
    ...[attention, sessionExecutions, taskDirectory].flatMap(records => Object.keys(records)),
    ...[...data.locals, ...sessions].map(({ id }) => id),
    ...Object.entries(data.browserTasks).flatMap(([id, { collaboration }]) => (collaboration ? id : [])),
    ...runtimes.keys(),
  ])
  // This comes after all sources are merged, so a sub-agent stays out whichever of them named it.
  for (const subAgentId of Object.values(agentReads).flatMap(reads => Object.keys(reads))) ids.delete(subAgentId)
  return [...ids]
}

/** `catalog` is missing when the runtime's database couldn't be read. The state's own records stand in for it. */
export function taskEntries(
  scope: TaskScope,
  ids: readonly string[],
  catalog: ReadonlyMap<string, ThreadCatalogEntry> | undefined,
): TaskStatusEntry[] {
  const { data, runtimes } = scope
  // If both lists hold an id, the later one wins, so the row from the sessions replaces the local
  // one.
  const rows = new Map([...data.locals, ...scope.sessions].map(row => [row.id, row]))
  const projects = new Map<string | null, ProjectRecord>(scope.projects.map(project => [project.id, project]))
  return ids.flatMap(id => {
    const thread = catalog?.get(id)
    const row = rows.get(id)
    // Once the catalog was read, an id that it lacks is a leftover unless it is a draft or open.
    // Without a catalog a missing thread proves nothing, so the id stays.
    if (catalog && !thread && !row?.draft && !runtimes.has(id)) return []
    // One record is taken whole, so that the archive mark and the project come from the same
    // source. An open session that none of them knows gives only its project.
    const place = thread ?? row ?? data.taskDirectory?.[id]
    const projectId = (place ?? runtimes.get(id))?.projectId ?? null
    const project = projects.get(projectId)
    // A session's own mark says nothing of its project. The thread's projectArchived covers a
    // project that isn't among the loaded ones.
    if (place?.archived || thread?.projectArchived || (project && isProjectArchived(project))) return []
    return taskEntry(scope, id, { thread, row, projectId, project }) ?? []
  })
}

function taskEntry(scope: TaskScope, id: string, records: Records): TaskStatusEntry | undefined {
  const { data, runtimes } = scope
  const { thread, row, projectId, project } = records
  // The open session knows best, then the row, then the kind of the last news. A session known
  // only by its directory entry starts as 'unknown'.
  const fallback = runtimes.get(id)?.state.status ?? row?.status ?? data.attention[id]?.kind ?? 'unknown'
  const statusInfo = localStatusInfo(scope, { id, status: fallback, draft: row?.draft })
  const status = taskStatuses[statusInfo.kind]
  // Idle and ready sessions end here, before their attention is looked up.
  if (!status) return undefined

  const listed = data.taskDirectory?.[id]
  const attention = sessionAttention(scope, id)
  // The id stays in matterIds after the record is read; only `unread` and `attention` change then.
  const outcomeIds = data.attention[id] ? [data.attention[id].id] : []
  return {
    taskId: id,
    title: (row ?? thread ?? listed)?.name || '未命名任务',
    projectId,
    projectName: project?.name ?? thread?.projectName ?? listed?.projectName ?? '本地项目',
    updatedAt: row?.updatedAt,
    status,
    statusInfo,
    unread: attention !== undefined,
    attention,
    ...(status === 'waiting' ? whyWaiting(scope, id, statusInfo) : { reasons: [], matterIds: outcomeIds }),
    browserTasks: [],
  }
}

function whyWaiting(scope: TaskScope, id: string, { waitingReason }: SessionStatusInfo) {
  const state = scope.runtimes.get(id)?.state
  // A stored account has no agent trees, so this is empty for it.
  const children = scope.agentTreeOf(id)?.nodes.filter(({ waitingInput }) => waitingInput) ?? []
  const reasons = children.map(({ displayName }) => `${displayName} 等待主智能体协调`)
  if (waitingReason === 'browser') reasons.unshift(browserWaitingReason)
  else if (state && turnWaitingKind(state)) reasons.unshift('主对话有待处理事项')

  const childTurns = children.map(({ threadId, activeTurnId }) => `${threadId}:${activeTurnId ?? ''}`)
  // Two children named Scout, t1 in turn u1 and t2 without a turn, give one reason but the matter
  // "child:t1:u1,t2:". That id is used only if the session itself has no waiting id, and it
  // changes when a child starts another turn.
  return { reasons: [...new Set(reasons)], matterIds: [waitingAttention(scope, id) ?? `child:${childTurns.join(',')}`] }
}
