import { type ConversationState, turnFinalAnswers } from '../../../common/conversation/index.ts'
import type { AnswerSelection } from '../../../common/sharing/index.ts'

/** What sharing and feedback read of a session, whether it runs here or on a cloud computer. */
export interface SessionView {
  sessionId: string | null
  sessionLoadError?: string
  state: ConversationState | null
  hasMoreHistory: boolean
  sessions: { id: string; name: string; projectId: string | null }[]
  projects: { id: string; name: string }[]
}

export interface OpenSession {
  id: string
  threadId: string
  state: ConversationState
  hasMoreHistory: boolean
  name: string
  projectName: string
}

/** Nothing unless the view shows that very session, loaded. */
export function findOpenSession(view: SessionView, id: unknown): OpenSession | undefined {
  const { sessionId, state, hasMoreHistory } = view
  if (!sessionId || sessionId !== id || view.sessionLoadError || !state?.threadId) return undefined
  const session = view.sessions.find(row => row.id === sessionId)
  const projectName = view.projects.find(project => project.id === session?.projectId)?.name ?? ''
  return { id: sessionId, threadId: state.threadId, state, hasMoreHistory, name: session?.name ?? '', projectName }
}

/** The turn with its final messages, provided that they are still the ones that the user saw. */
export function findAnswer({ state, hasMoreHistory }: OpenSession, { turnId, itemIds }: AnswerSelection) {
  const found = turnFinalAnswers(state, turnId, hasMoreHistory)
  const ids = found?.answers.map(({ id }) => id) ?? []
  return ids.length > 0 && JSON.stringify(ids) === JSON.stringify(itemIds) ? found : undefined
}
