/*
 * Decides what of a session is news for the user. Something that waits comes first: its parts are
 * hashed into an id, and data.waitingSeen keeps the id that was last marked as seen. With nothing
 * waiting, the session's attention record counts until it is read. markSessionSeen settles either
 * case by the id that the caller passes back, so a mark for older news leaves newer news unseen.
 */
import { type ConversationState, isActiveStatus } from '../../../common/conversation/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import { type AttentionItem, isWaitingForHuman, turnWaitingKind } from '../../../common/workbench/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { SessionContext } from '../session-context.ts'
import { type DesktopState, isArchivedSession } from '../state/desktop-state.ts'

/** An account's state with its open sessions. One that isn't loaded has none. */
export interface AttentionScope {
  data: DesktopState
  runtimes: ReadonlyMap<string, { state: ConversationState }>
}

/** An id that changes exactly when what the session waits for changes. */
export function waitingAttention({ data, runtimes }: AttentionScope, sessionId: string): string | undefined {
  const state = runtimes.get(sessionId)?.state
  if (!state || !isActiveStatus(state.status)) return undefined
  const matters = [...turnMatters(state), ...browserMatters(data, sessionId, state)]
  if (matters.length === 0 || isArchivedSession(data, sessionId)) return undefined
  // Sorting keeps the order of the matters out of the id. If approval a and question q are open,
  // both are hashed; once q is answered only "approval:a" is left, so the id changes and the wait
  // counts as unseen again.
  return `waiting:${sha256Hex(JSON.stringify(matters.sort()))}`
}

/** What the user has yet to see of a session. */
export function sessionAttention(scope: AttentionScope, sessionId: string): AttentionItem | undefined {
  const { data, runtimes } = scope
  const waitingId = waitingAttention(scope, sessionId)
  // A wait that was already seen ends the search here, so an older record isn't brought up in its
  // place.
  if (waitingId) return data.waitingSeen?.[sessionId] === waitingId ? undefined : { id: waitingId, kind: 'waiting' }

  const record = data.attention[sessionId]
  if (!record || record.read || isActiveStatus(runtimes.get(sessionId)?.state.status)) return undefined
  const receipt = data.sessionExecutions?.[sessionId]
  // A stale receipt in an active phase can't tell whether the work has ended, so the record is
  // held back.
  const mayStillRun = receipt?.freshness === 'stale' && isActiveStatus(receipt.phase)
  return mayStillRun || isArchivedSession(data, sessionId) ? undefined : { id: record.id, kind: record.kind }
}

/** A session that failed to load has shown the user nothing. The lists, which mark its news, are told. The caller saves. */
export function markSessionSeen(context: SessionContext, sessionId: string, attentionId: string | undefined): void {
  const { data } = context
  if (!attentionId || context.sessionLoadErrors.has(sessionId)) return
  // The id is worked out anew. If something else began to wait after the caller got its id, the
  // two differ and the wait stays unseen.
  if (attentionId === waitingAttention(context, sessionId)) {
    data.waitingSeen = { ...data.waitingSeen, [sessionId]: attentionId }
  }
  const record = data.attention[sessionId]
  if (record?.id === attentionId) record.read = true
  context.events.emit('change')
}

export function clearTaskReminder(data: DesktopState, sessionId: string): void {
  delete data.browserTasks[sessionId]?.collaboration
  delete data.attention[sessionId]
  delete data.waitingSeen?.[sessionId]
}

function turnMatters(state: ConversationState): string[] {
  if (!turnWaitingKind(state)) return []
  const questions = Object.values(state.interactions?.hitl ?? {})
  // The state may still hold questions of other turns, and those must not make this turn wait.
  return [
    ...state.approvals.map(({ id }) => `approval:${id}`),
    ...questions.filter(record => record.turnId === state.turnId && isHitlOpen(record)).map(({ key }) => `hitl:${key}`),
  ]
}

function browserMatters(data: DesktopState, sessionId: string, { turnId }: ConversationState): string[] {
  const lease = data.browserTasks[sessionId]?.collaboration
  if (!lease || !isWaitingForHuman(lease) || lease.turnId !== turnId) return []
  // A lease without an executionTaskId is taken as the session's own. One that names another task
  // isn't reported here.
  if ((lease.executionTaskId ?? sessionId) !== sessionId) return []
  // A new operation or error changes this text and with it the waiting id, so the user is told
  // again. The array keeps the parts from running together.
  return [JSON.stringify(['browser', lease.tabId, lease.cycleId, lease.operationId, lease.error ?? ''])]
}
