/*
 * Builds the snapshot of one session for a remote client. The stored history gives a page of
 * items, the running connection adds its live ones, and the desktop state fills in where no
 * runtime is open. Everything that has to be awaited is done before access.check(), and the answer
 * is then put together in one go. A cursor asks for an older page, which comes without text files
 * and live items.
 */
import { type DisplayItem, isActiveStatus, mergeRemoteTurnItems } from '../../../common/conversation/index.ts'
import { isHitlOpen, maskSecretHitlAnswers } from '../../../common/questions/index.ts'
import type { RemoteItem, RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { composerOf, type DesktopState, fitsHandoff, trimItemsForHandoff } from '../../sessions/index.ts'
import type { RemoteAccess, ScopedSession } from '../workspace/remote-access.ts'
import { storedContextUsage } from './context-usage.ts'
import { projectRemoteComposer, projectRemoteItems } from './projections.ts'
import { listWorkspaceTextFiles } from './text-files.ts'
import { readFittingPage, storedStatus, type ThreadPage } from './thread-page.ts'

const textFileBudgetBytes = 192 * KiB

export async function readSession(
  access: RemoteAccess,
  sessionId: unknown,
  cursor?: string | null,
): Promise<RemoteSessionSnapshot> {
  const { context, scope } = access
  const session = await access.session(sessionId)
  const { id, thread, project, roots, cwd } = session
  const files = cursor ? undefined : await listWorkspaceTextFiles(cwd, textFileBudgetBytes, roots)
  // The same projection serves the size test and the answer, so a page is measured in the form in
  // which it is sent. Live items join only after that test, and trimItemsForHandoff handles the
  // result at the end.
  const shown = (items: DisplayItem[]) => (scope.cloud ? items : projectRemoteItems(items))
  const page = thread
    ? await readFittingPage(context, id, { cursor }, items => fitsHandoff(shown(items), roots[0]))
    : { items: [], nextCursor: null, turnTimings: {} }
  access.check()

  const { data } = context
  const items = withLiveItems(access, id, page, cursor).map(item => withCloudAttachments(data, item))
  return {
    chat_controls: true,
    resource_queries: true,
    files_rename: true,
    project_root: roots[0],
    session_id: id,
    project_id: project.id,
    ...progressOf(access, session, page),
    ...optionsOf(data, id, items),
    ...(scope.cloud && { composer: projectRemoteComposer(composerOf(data, id), data.remoteMessageAttachments) }),
    files,
    next_cursor: page.nextCursor,
    items: trimItemsForHandoff(shown(items), roots[0]),
  }
}

function withLiveItems({ context }: RemoteAccess, id: string, page: ThreadPage, cursor?: string | null) {
  const state = context.runtimes.get(id)?.state
  // Live items belong at the newest end of the history, so a page asked for by cursor stays as
  // stored.
  if (!state || cursor) return page.items
  return mergeRemoteTurnItems(page.items, state.items, state.turnId ?? page.newestTurn?.id)
}

function progressOf({ context }: RemoteAccess, { id, thread }: ScopedSession, page: ThreadPage) {
  const connection = context.runtimes.get(id)
  const state = connection?.state
  const tree = connection?.agentTreeView()
  const status = state?.status ?? storedStatus(thread, page.newestTurn)
  // A sub-agent that is still active counts as work even when the root's own turn is done.
  const isAtWork = ['running', 'inProgress'].includes(status) || tree?.nodes.some(it => isActiveStatus(it.status))
  // Masking comes first, since the open questions below are picked from the masked copy too.
  const interactions = maskSecretHitlAnswers(state?.interactions ?? context.data.interactions[id])
  // The turn_id falls back to the newest stored turn only while something is at work: a thread
  // whose newest turn is completed, with no runtime, gives null.
  return {
    status,
    treeStatus: tree?.treeStatus,
    turn_id: state?.turnId ?? ((isAtWork && page.newestTurn?.id) || null),
    turnTimings: { ...page.turnTimings, ...state?.turnTimings },
    contextUsage: state?.contextUsage ?? storedContextUsage(context.data, id),
    interactions,
    questions: Object.values(interactions?.hitl ?? {}).filter(isHitlOpen),
    waiting_input: connection?.waitingHitl ?? false,
    approvals: [...(state?.approvals ?? [])],
    approval_count: state?.approvals.length ?? 0,
    error: state?.error,
  }
}

function optionsOf({ remoteSessionOptions, remoteMessageOptions }: DesktopState, id: string, items: DisplayItem[]) {
  const newest = items.findLast(({ type, clientId }) => type === 'userMessage' && clientId)
  // Options kept for the session win; otherwise those stored for the newest user message on this
  // page apply.
  return remoteSessionOptions?.[id] ?? remoteMessageOptions?.[newest?.clientId ?? '']
}

function withCloudAttachments({ remoteMessageAttachments }: DesktopState, item: DisplayItem): RemoteItem {
  const cloudAttachments = item.clientId && remoteMessageAttachments?.[item.clientId]
  // A copy, so that the item passed in stays as it was.
  return cloudAttachments ? { ...item, cloudAttachments } : item
}
