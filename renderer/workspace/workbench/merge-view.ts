import { mergeHitlRecords } from '../../../common/questions/index.ts'
import { isDraftSessionId, type WorkbenchView } from '../../../common/workbench/index.ts'
import { keepUnchanged } from '../../base/index.ts'

/** The next view, with the questions that the window has seen further on, and with the objects that it has drawn. */
export function mergeWorkbenchView(previous: WorkbenchView | null, next: WorkbenchView): WorkbenchView {
  if (!previous) return next
  if (previous.sessionId === next.sessionId) return keepUnchanged(previous, withKnownQuestions(previous, next))
  const { projects, sessions } = next
  return {
    ...next,
    projects: keepUnchanged(previous.projects, projects),
    sessions: keepUnchanged(previous.sessions, sessions),
  }
}

/** Also when a new session has meanwhile exchanged its provisional id for that of its thread. */
export function isSameConversation(previous: WorkbenchView, next: WorkbenchView): boolean {
  const { sessionId: before } = previous
  const { sessionId: after } = next
  if (before === after) return true
  if (!before || !after || !isDraftSessionId(before) || isDraftSessionId(after)) return false
  // Of the archived sessions and the others, a view lists only one kind.
  if (previous.projectId !== next.projectId || previous.archived !== next.archived) return false
  const lists = (view: WorkbenchView, sessionId: string) => view.sessions.some(({ id }) => id === sessionId)
  return !lists(next, before) && !lists(previous, after)
}

function withKnownQuestions(previous: WorkbenchView, next: WorkbenchView): WorkbenchView {
  const known = previous.state?.interactions?.hitl
  if (!known || !next.state?.interactions) return next
  const { interactions } = next.state
  const hitl = mergeHitlRecords(known, interactions.hitl)
  return { ...next, state: { ...next.state, interactions: { ...interactions, hitl } } }
}
