/*
 * Creates, opens, renames, pins and forks sessions, and adds cloud file references to drafts.
 * Handlers given a project first confirm through `scopedSession` that the session belongs to it,
 * or that the project is active when a new session is made. Opening goes through `openListed`,
 * which accepts only sessions in the current list; `openInProject` prepares that list first. The
 * queries save and announce their own changes, which the commands leave to their caller.
 */
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { DesktopError, hasCode, invalidInput } from '../../../common/errors/index.ts'
import { appendCloudPathReference, emptySessionDraft } from '../../../common/workbench/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { forkSession } from '../copies/fork-session.ts'
import { newSession } from '../home/index.ts'
import { scopedSession } from '../lists/scoped-session.ts'
import { keepSelectionOnFailure } from '../open/keep-selection.ts'
import { openSelectedSession } from '../open/open-sessions.ts'
import type { SessionContext } from '../session-context.ts'
import { findDraftSession, updateLocalSession } from '../state/desktop-state.ts'
import { markSessionSeen, sessionAttention } from '../status/attention.ts'
import type { Commands, Queries } from './kind-handlers.ts'
import { homeView, workbenchView } from './views.ts'

export const sessionCommands = {
  async sessionNew(context, { projectId, revision }) {
    await context.checkGivenRevision(revision)
    if (projectId && !context.findActiveProject(projectId)) {
      throw new DesktopError('INVALID_PROJECT', '项目不存在或已归档。')
    }
    // The project is changed inside the callback, so that `keepSelectionOnFailure` already covers
    // it if `newSession` fails.
    await keepSelectionOnFailure(context, () => {
      if (projectId) context.data.projectId = projectId
      return newSession(context)
    })
  },

  async sessionOpen(context, { id, projectId, archived = false, revision }) {
    await context.checkGivenRevision(revision)
    // Taken before opening, so that attention arising meanwhile isn't the one marked as seen.
    const attention = sessionAttention(context, id)
    await (projectId ? openInProject(context, id, projectId, archived) : openListed(context, id))
    markSessionSeen(context, id, attention?.id)
  },

  async sessionRename(context, { id, name: given, projectId }) {
    const { data } = context
    if (projectId) await scopedSession(context, id, projectId)
    // The length is measured before trimming, so 199 letters with two spaces are refused although
    // the trimmed name would fit. The second test refuses names of nothing but spaces.
    if (!isTextBetween(given, 1, 200) || !given.trim()) throw invalidInput('请输入有效会话名称。')
    const name = given.trim()
    // A draft session is renamed in the local state alone, without a request.
    if (!findDraftSession(data, id)) await context.request('thread/name/set', { threadId: id, name })
    updateLocalSession(data, id, { name })
    await context.list()
  },

  async sessionPin(context, { id, pinned, projectId }) {
    // Without a project in the request, the session must belong to the selected one.
    await scopedSession(context, id, projectId ?? context.data.projectId)
    // Anything but `true` unpins, and the entry then stays as false.
    context.data.pins[id] = pinned === true
  },

  sessionSeen: (context, { id, completionId }) => markSessionSeen(context, id, completionId),

  sessionDismissFailure({ data }, { id }) {
    // Only a failure can be dismissed here. Attention of another kind keeps its unread state, and
    // a session without attention is passed over.
    const attention = data.attention[id]
    if (attention?.kind === 'failed') attention.read = true
  },
} satisfies Commands

export const sessionQueries = {
  async sessionFork(context, { operationId, sourceSessionId, projectId, revision }) {
    await context.checkHomeRevision(revision)
    const sessionFork = await forkSession(context, { operationId, sourceSessionId, projectId })
    context.events.emit('change')
    return { ...workbenchView(context), sessionFork }
  },

  async sessionSource(context, { id, projectId, revision }) {
    await context.checkHomeRevision(revision)
    await scopedSession(context, id, projectId)
    const source = context.data.forkSources?.[id]
    // The source may have gone since the fork was made. That gives an undefined `sourceSession`,
    // while other errors still fail the request.
    const sourceSession = source && (await scopedSession(context, source.sessionId, projectId).catch(unlessGone))
    await context.checkHomeRevision(revision)
    return { ...homeView(context), sourceSession }
  },

  async cloudFileDraft(context, { revision, reference }) {
    await context.checkHomeRevision(revision)
    const { data } = context
    // Without an active project, or while the archived list is shown, no session can take the
    // reference.
    const sessionId = context.findActiveProject(data.projectId) && !context.archived ? data.sessionId : null
    const draft = data.drafts[sessionId ?? ''] ?? emptySessionDraft()
    const text = appendCloudPathReference(draft.text, reference)
    const fileDraft = { revision, sessionId, reference }
    // With no session to hold it, the reference goes back to the caller with a null `sessionId`,
    // and no draft is stored.
    if (!sessionId) return { ...homeView(context), fileDraft }

    // Measured on the joined text before the draft is touched, so a refusal leaves the stored
    // draft as it was.
    if (text.length > maxMessageLength) throw invalidInput('加入文件引用后输入过长，请缩短草稿后重试。')
    // Only the text is replaced; whatever else the draft holds stays. A draft that was just
    // created empty is stored by the same step.
    data.drafts[sessionId] = Object.assign(draft, { text })
    await context.persist()
    await context.checkHomeRevision(revision)
    context.events.emit('change')
    return { ...workbenchView(context), fileDraft }
  },
} satisfies Queries

async function openInProject(context: SessionContext, id: string, projectId: string, archived: boolean | null) {
  // The session is confirmed before the selection moves, so a wrong id or project changes nothing.
  const row = await scopedSession(context, id, projectId, archived ?? undefined)
  await keepSelectionOnFailure(context, async () => {
    // The list is switched to the session's own archive state, or an archived session would be
    // looked for among the active ones.
    context.select(projectId, null, row.archived)
    // Its runtime starts while the list is read.
    context.getRuntime(id).catch(() => {
      // `openListed` joins this opening or repeats it, and shows the failure.
    })
    await context.list()
    // The list just read needn't contain the session, for instance when it lies on a later page.
    // Without this row `openListed` would refuse it.
    if (!context.sessions.some(listed => listed.id === id)) context.sessions.push(row)
    await openListed(context, id)
  })
}

/**
 * The id must be in `context.sessions` by now. It is checked before it becomes the selection.
 */
async function openListed(context: SessionContext, id: string): Promise<void> {
  if (!context.sessions.some(row => row.id === id)) throw new DesktopError('INVALID_THREAD', '请从会话列表选择。')
  context.data.sessionId = id
  await openSelectedSession(context)
}

/**
 * A handler for `catch`: a missing session becomes undefined, and other errors are thrown on.
 */
function unlessGone(error: unknown): undefined {
  if (!hasCode(error, 'INVALID_THREAD')) throw error
}
