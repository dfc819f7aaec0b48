/*
 * Builds the list of projects, sessions, plans and plan runs that a remote client may see, and a
 * stamp that tells whether the list could have changed. The open projects come first, since their
 * ids filter everything after them. Stored threads and local drafts are then merged into one list
 * of sessions. Access is checked again between the slow steps, so a client that has lost it gets
 * an error and not a partial list.
 */
import { setImmediate } from 'node:timers/promises'
import { isActiveStatus, isFinalStatus } from '../../../common/conversation/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { isProjectArchived, projectRevisionOf } from '../../../common/projects/index.ts'
import {
  opensAllProjects,
  type PlanTurnEvent,
  type RemoteProject,
  type RemoteSession,
} from '../../../common/remote/index.ts'
import type { ProjectRecord, RuntimeThread } from '../../../common/runtime/index.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { lastVisibleUserText } from '../../agent/index.ts'
import {
  formerSessionIds,
  isHiddenThread,
  listPlans,
  type PlanRunRecord,
  type SessionContext,
  threadPages,
} from '../../sessions/index.ts'
import type { RemoteAccess } from '../workspace/remote-access.ts'

export interface RemoteWorkspaceCatalog {
  projects: RemoteProject[]
  sessions: RemoteSession[]
  plans: object[]
  plan_runs: PlanRunRecord[]
  plan_events: PlanTurnEvent[]
}

/**
 * The one method that the builder needs, so it does not depend on the class that runs the plans.
 */
interface PlanRuns {
  reconcile(access: RemoteAccess): Promise<void>
}

/**
 * Also the limit for a name given to a new session, so a title is cut at the same length in both
 * places.
 */
export const maxTitleLength = 200
/** Nothing here waits for long, so without a pause thousands of threads would hold the main thread together. */
const threadsAtOnce = 200

export async function buildCatalog(access: RemoteAccess, planRuns: PlanRuns): Promise<RemoteWorkspaceCatalog> {
  const projects = (await access.after(access.projects())).map(({ project }) => project)
  const projectIds = new Set<unknown>(projects.map(({ id }) => id))
  const sessions = await listSessions(access, projectIds)
  const plans = await listRemotePlans(access, projectIds)
  // Must come before the runs and events below are read: it settles runs that ended unwatched and
  // drops old events.
  await access.after(planRuns.reconcile(access))

  const { data } = access.context
  const isListed = ({ project_id }: { project_id: unknown }) => projectIds.has(project_id)
  const counts = new Map<string, number>()
  for (const { project_id, archived } of sessions) {
    // Archived sessions are listed but not counted, so a project with three sessions, one of them
    // archived, shows 2.
    if (!archived) counts.set(project_id, (counts.get(project_id) ?? 0) + 1)
  }
  return {
    projects: projects.map(project => projectItem(project, counts.get(project.id) ?? 0)),
    sessions,
    plans,
    // Copied, since a run goes on changing while its pages are sent.
    plan_runs: structuredClone(Object.values(data.planRuns ?? {}).filter(isListed)),
    plan_events: Object.values(data.planEvents ?? {}).filter(isListed),
  }
}

/**
 * Equal stamps mean that nothing compared here has changed. The text of a running turn is not part
 * of it, so streaming alone leaves the stamp as it is; a new status, turn, approval or subagent
 * state does not. A field that the catalogue should react to must be added here.
 */
export function catalogStamp({ owner, projects, data, runtimes }: SessionContext): string {
  return JSON.stringify([
    owner,
    projects.map(({ id, name, updatedAt, metadata, roots }) => [id, name, updatedAt, metadata, roots]),
    data.locals.map(({ id, name, archived, updatedAt }) => [id, name, archived, updatedAt]),
    [...runtimes].map(([id, { state, waitingHitl, agentTree }]) => [
      [id, state.status, state.turnId, state.approvals.length, waitingHitl],
      agentTree?.summaries().map(({ threadId, status, waitingInput }) => [threadId, status, waitingInput]),
    ]),
    data.attention,
  ])
}

/**
 * Looks at the live connection first, where the tree's status goes before the session's own.
 * Without a connection it uses the records, and last the thread's stored type.
 */
export function sessionStatus({ runtimes, data }: SessionContext, { id, status }: RuntimeThread): string {
  const connection = runtimes.get(id)
  if (connection) return connection.agentTreeView()?.treeStatus ?? connection.state.status
  // A turn that was cut off with its process has left no outcome, so the one on record is an earlier turn's.
  const phase = data.sessionExecutions?.[id]?.phase
  // A thread that is not active, but whose last phase is still an active one, lost its process
  // mid-turn. It shows `interrupted` even if the attention record has a completed turn.
  const wasCutOff = status.type !== 'active' && (phase === 'interrupted' || isActiveStatus(phase))
  const ended = wasCutOff ? 'interrupted' : data.attention[id]?.kind
  if (isFinalStatus(ended)) return ended
  return status.type === 'active' ? 'running' : 'idle'
}

function projectItem(project: ProjectRecord, sessionCount: number): RemoteProject {
  return {
    id: project.id,
    name: project.name,
    archived: isProjectArchived(project),
    updated_at: project.updatedAt,
    description: project.metadata['vrd.description'] ?? '',
    revision: projectRevisionOf(project),
    session_count: sessionCount,
  }
}

async function listSessions(access: RemoteAccess, projectIds: Set<unknown>) {
  const { context } = access
  const { data } = context
  const threads = await listAllThreads(access)
  // Subagent threads are left out here, as they belong to their parent's tree.
  const listed = threads.filter(it => !it.parentThreadId && projectIds.has(it.projectId) && !isHiddenThread(data, it))
  const sessions: RemoteSession[] = []
  for (const batch of inBatches(listed, threadsAtOnce)) {
    // 450 threads make batches of 200, 200 and 50, with a pause before the second and the third.
    // The wait is also a point where ended access is noticed.
    if (sessions.length > 0) await access.after(setImmediate())
    for (const thread of await access.after(context.activity.rows(batch))) sessions.push(sessionItem(context, thread))
  }
  for (const { id, draft, projectId, name: title, updatedAt: updated_at, archived } of data.locals) {
    // Rows that are not drafts are skipped, or a thread with local data would be listed twice.
    if (!draft || !projectId || !projectIds.has(projectId)) continue
    sessions.push({ id, project_id: projectId, title, updated_at, archived, status: 'idle' })
  }
  const formerIds = formerSessionIds(data)
  // Done after the merge, so drafts get their topic files too. Both fields are left out when there
  // is nothing to put in them.
  return sessions.map(session => {
    const topicFiles = data.topicFiles?.[session.id]
    const former_ids = formerIds.get(session.id)
    return { ...session, ...(topicFiles && { topicFiles }), ...(former_ids && { former_ids }) }
  })
}

function sessionItem(context: SessionContext, thread: RuntimeThread): RemoteSession {
  const { id, name, preview, archived, updatedAt: updated_at, projectId } = thread
  // `||` and not `??`, since an empty name must also fall through to the last user text and then
  // to the preview.
  const written = name || lastVisibleUserText(context.data.userMessages[id]) || preview
  // Waiting for the user goes before any other status, or a running session would hide that it
  // needs an answer.
  const status = context.waitingAttention(id) ? 'waiting_input' : sessionStatus(context, thread)
  const title = cutText(written || '未命名会话', maxTitleLength)
  return { id, project_id: projectId ?? '', title, updated_at, archived, status }
}

async function listAllThreads(access: RemoteAccess): Promise<RuntimeThread[]> {
  // A thread that moves between two pages is met twice.
  const threads = new Map<string, RuntimeThread>()
  // The flag comes from the list in which a thread was found. One that is archived between the two
  // reads is met in both, and the later entry, `archived: true`, wins.
  for (const archived of [false, true]) {
    for await (const page of threadPages(access.context, { archived, sortKey: 'updated_at' })) {
      access.check()
      for (const thread of page) threads.set(thread.id, { ...thread, archived })
    }
  }
  return [...threads.values()]
}

/** A cloud computer has no way to the plans service, which knows its plans anyway. */
async function listRemotePlans(access: RemoteAccess, projectIds: Set<unknown>): Promise<object[]> {
  const { context, scope } = access
  if (scope.cloud) return []
  // Ties the listing to the account and to the client's access, since plans arrive one by one over
  // several waits.
  const fence = context.fence('SESSION_CHANGED', '账号已变更。', () => [access.isLive()])
  const plans: object[] = []
  try {
    for await (const plan of listPlans(context, 'remote-list', fence)) {
      // An empty project id counts as none. Such a plan is shown only to a scope that opens all
      // projects, because no project could vouch for it.
      const projectId = plan.projectId || undefined
      const isOpen = projectId ? projectIds.has(projectId) : opensAllProjects(scope)
      if (isOpen) plans.push({ ...plan, project_id: projectId, updated_at: 0 })
    }
  } catch (error) {
    // A closed plans service must not cost the phone its projects and sessions.
    if (!hasCode(error, 'PLANS_DISABLED')) throw error
  }
  // After that refusal it holds whatever plans had already come.
  return plans
}
