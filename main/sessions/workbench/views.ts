/*
 * Builds the two answers that handlers return: the full view of the selected session and the
 * neutral home view. Both are put together from the context without waiting, so one view can't mix
 * states from before and after an await.
 */
import { type ConversationState, isActiveStatus } from '../../../common/conversation/index.ts'
import {
  emptySessionDraft,
  type HomeView,
  newComposerQueue,
  type WorkbenchView,
} from '../../../common/workbench/index.ts'
import { composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { projectSession } from '../status/project-session.ts'
import { pendingSteerItems } from './pending-steers.ts'

/** It shares its records with the manager: whoever keeps it beyond the moment copies it. */
export function workbenchView(context: SessionContext): WorkbenchView {
  const { data, projects, sessions, nextCursor, archived } = context
  const { projectId, sessionId } = data
  const id = sessionId ?? ''
  // A session without a runtime still gets a view: its draft and queue come from the stored data,
  // while the state is null and there are no pending steers.
  const connection = context.runtimes.get(id)
  const messages = data.userMessages[id] ?? {}
  // `hasUnresolvedSteer` is wider than `pendingSteers`: it needs no runtime and counts steers of
  // other turns too, as long as they weren't interrupted.
  return {
    forkSource: data.forkSources?.[id],
    hasUnresolvedSteer: Object.values(messages).some(
      ({ pendingSteer }) => pendingSteer && pendingSteer.status !== 'interrupted',
    ),
    pendingSteers: connection ? pendingSteerItems(messages, connection.state) : [],
    executionPolicy: connection?.executionPolicy,
    agentTree: connection?.agentTreeView(),
    sessionLoadError: context.sessionLoadErrors.get(id),
    composer: sessionId ? composerOf(data, sessionId) : newComposerQueue(),
    hasMoreHistory: Boolean(connection?.historyCursor),
    projects,
    projectId,
    sessionId,
    sessions: sessions.map(row => projectSession(context, row)),
    nextCursor,
    state: connection ? shownState(connection.state, Boolean(data.pending[id])) : null,
    draft: data.drafts[id] ?? emptySessionDraft(),
    archived,
  }
}

/**
 * No project or session is selected here, whatever the context has selected. Handlers spread this
 * view and put their own fields over it, as `homeSnapshot` does with `projectId`.
 */
export function homeView(context: SessionContext): HomeView {
  return {
    projects: context.activeProjects,
    projectId: null,
    sessionId: null,
    sessions: [],
    nextCursor: null,
    state: null,
    draft: emptySessionDraft(),
    archived: false,
  }
}

function shownState(state: ConversationState, hasUnconfirmedSend: boolean): ConversationState {
  // While a turn is active the warning would be premature, so the state is copied as it is.
  if (!hasUnconfirmedSend || isActiveStatus(state.status)) return { ...state }
  // The warning replaces the conversation's own error, so the id of the record that error pointed
  // to is cleared with it.
  return { ...state, error: '上次发送结果尚未确认；队列已暂停，请核对历史后再发送。', errorRecordId: undefined }
}
