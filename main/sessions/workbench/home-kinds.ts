/*
 * Opens a session from the home view and answers its questions about projects, recent sessions and
 * submissions. The queries return `homeView`, which selects nothing, with results of their own
 * spread over it, while the command changes the real selection. Handlers that unpack a `revision`
 * check it before they work, and those that wait in between check it again, because the home can
 * change during an await.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { type HomeProjectSummary, newComposerQueue } from '../../../common/workbench/index.ts'
import { matches } from '../../../lib/pure/records.ts'
import { findThread } from '../catalog/listings.ts'
import { reportedSubmission, submitHome } from '../home/index.ts'
import { projectSummary, recentSessions } from '../lists/home-lists.ts'
import { openSelectedSession } from '../open/open-sessions.ts'
import { markSessionSeen, sessionAttention } from '../status/attention.ts'
import type { Commands, Queries } from './kind-handlers.ts'
import { homeView } from './views.ts'

export const homeCommands = {
  async homeOpen(context, { id, revision }) {
    await context.checkHomeRevision(revision)
    // Sessions held locally are found without a request; `findThread` is asked only when none has
    // this id.
    const session = context.data.locals.find(row => row.id === id) ?? (await findThread(context, id))
    await context.checkHomeRevision(revision)
    if (!session || session.archived || !context.findActiveProject(session.projectId)) {
      throw new DesktopError('INVALID_THREAD', '会话或项目已不可用。')
    }
    // Read before the session opens, so that the attention marked as seen below is the one that
    // existed at the click, not one that arose while it was opening.
    const attention = sessionAttention(context, id)
    context.select(session.projectId, id)
    await openSelectedSession(context)
    await context.list()
    await context.checkHomeRevision(revision)
    markSessionSeen(context, id, attention?.id)
  },
} satisfies Commands

export const homeQueries = {
  async homeSnapshot(context) {
    const revision = context.dependencies.accountRevision()
    // The latest update wins, and on a tie the lower position: of updates 5, 9 and 9 at positions
    // 0, 2 and 1, the project at position 1 comes first. With no active project `newest` is
    // undefined, and `projectId` ends as null.
    const [newest] = context.activeProjects.sort((a, b) => b.updatedAt - a.updatedAt || a.position - b.position)
    const project = context.findActiveProject(context.data.projectId) ?? newest
    const { defaultExecutionPermission, defaultAgentEffort, defaultModel } = await context.readSettings()
    await context.checkHomeRevision(revision)
    const composer = newComposerQueue(defaultExecutionPermission, defaultAgentEffort, defaultModel)
    return { ...homeView(context), projectId: project?.id ?? null, composer }
  },

  async homeProjectSummaries(context, { revision }) {
    await context.checkHomeRevision(revision)
    const homeProjectSummaries: Record<string, HomeProjectSummary> = {}
    for (const { id } of context.activeProjects) homeProjectSummaries[id] = await projectSummary(context, id, revision)
    await context.checkHomeRevision(revision)
    return { ...homeView(context), homeProjectSummaries }
  },

  async homeRecent(context, { projectId }) {
    // A project that is archived or unknown gives an empty list, not an error.
    const sessions = context.findActiveProject(projectId) ? await recentSessions(context, projectId) : []
    return { ...homeView(context), sessions }
  },

  async homeSubmit(context, request) {
    const homeSubmission = await submitHome(context, request)
    return { ...homeView(context), homeSubmission }
  },

  async homeReceipt(context, { key, revision }) {
    await context.checkHomeRevision(revision)
    // The key is tested before it is used to index the stored submissions. A well-formed key
    // without a record is no error: `homeSubmission` is then undefined.
    if (!matches(key, /^[0-9a-f-]{36}$/i)) throw invalidInput('无效提交标识。')
    const record = context.data.homeSubmissions?.[key]
    return { ...homeView(context), homeSubmission: record && reportedSubmission(record) }
  },
} satisfies Queries
