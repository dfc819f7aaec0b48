/*
 * Keeps a list of ended turns in the desktop state, so that the catalogue can tell which turns
 * finished and what files they left. An event is keyed by thread and turn, which makes noting it
 * again harmless. Callers pass the time in seconds and save when the answer is true; old events
 * are dropped whenever a new one is noted.
 */
import { relative, resolve } from 'node:path'
import { type ConversationState, isFinalStatus, turnIdOf } from '../../../common/conversation/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { type DesktopState, formerSessionIds } from '../../sessions/index.ts'

/**
 * 31 days, or 2,678,400 seconds.
 */
const keptSeconds = 31 * 24 * 3600

/** Notes the end of a session's last turn, once. Returns whether it was news. */
export function recordTurnEvent(data: DesktopState, { state, projectId }: AgentConnection, now: number): boolean {
  const { threadId, status, turnTimings = {} } = state
  if (!threadId || !isFinalStatus(status)) return false
  // Turns without an end time or a final status drop out. This `status` is the turn's own, not the
  // session's above.
  const ends = Object.entries(turnTimings).flatMap(([turnId, { completedAt, status }]) =>
    completedAt && isFinalStatus(status) ? { turnId, completedAt, status } : [],
  )
  // Times are whole seconds, in which several turns may end.
  const latest = ends.reduce((most, { completedAt }) => Math.max(most, completedAt), 0)
  // With turns ended at 4000, 5000 and 5000, both of the later ones are noted and the first is
  // not.
  const unnoted = ends.filter(it => it.completedAt === latest && !data.planEvents?.[`${threadId}:${it.turnId}`])
  if (unnoted.length === 0) return false
  const former_session_ids = formerSessionIds(data).get(threadId) ?? []
  for (const { turnId, status } of unnoted) {
    const id = `${threadId}:${turnId}`
    const place = { project_id: projectId, session_id: threadId, former_session_ids, turn_id: turnId }
    // The end comes in milliseconds and is divided, while `now` is in seconds already.
    const times = { finished_at: latest / 1000, updated_at: now }
    data.planEvents ??= {}
    data.planEvents[id] = { id, ...place, status, artifacts: artifactsOf(state, turnId), ...times }
  }
  // Also here, since no catalogue is built while the phone's access is off.
  dropOldTurnEvents(data, now)
  return true
}

/** Returns whether there were any. */
export function dropOldTurnEvents({ planEvents = {} }: DesktopState, now: number): boolean {
  // Age counts from when the event was noted, not from when the turn ended. At exactly 31 days it
  // is still kept.
  const old = Object.values(planEvents).filter(({ updated_at }) => now - updated_at > keptSeconds)
  for (const { id } of old) delete planEvents[id]
  return old.length > 0
}

/**
 * In a workspace `/w`, the paths `a.md` and `/w/a.md` become one `a.md`, and `/x/b.md` is left
 * out. Backslashes turn into slashes, so the client gets one form from each platform.
 */
function artifactsOf({ items, workspace }: ConversationState, turnId: string): string[] {
  if (!workspace) return []
  const paths = items
    .filter(({ id }) => turnIdOf(id) === turnId)
    .flatMap(({ deliverables = [], fileChange }) => [...deliverables, ...(fileChange?.changes ?? [])])
    .map(({ path }) => resolve(workspace.path, path))
    .filter(path => isInside(workspace.path, path))
  return [...new Set(paths.map(path => relative(workspace.path, path).replaceAll('\\', '/')))]
}
