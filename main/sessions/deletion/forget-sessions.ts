import { isFinishedRecord } from '../plans/remote-task-record.ts'
import { clearSelectedSession, currentSessionId, type DesktopState } from '../state/desktop-state.ts'

const recordsBySession = [
  'agentPolicies',
  'agentReads',
  'agentSymbols',
  'attention',
  'browserTasks',
  'cloudQueues',
  'composers',
  'drafts',
  'forkSources',
  'interactions',
  'pending',
  'pins',
  'remoteContextUsage',
  'remoteSessionOptions',
  'sessionExecutions',
  'taskDirectory',
  'taskRecoveries',
  'topicFiles',
  'userMessages',
  'userMessageTimes',
  'waitingSeen',
] as const satisfies (keyof DesktopState)[]

/** An attachment stays for as long as another session's history holds it. */
export function forgetSessions(data: DesktopState, ids: readonly string[], now: number): void {
  endPlanRuns(data, ids, now / 1000)
  for (const field of recordsBySession) {
    for (const id of ids) delete data[field]?.[id]
  }
  data.locals = data.locals.filter(({ id }) => !ids.includes(id))
  if (data.sessionId !== null && ids.includes(data.sessionId)) clearSelectedSession(data)

  for (const [attachmentId, owners] of Object.entries(data.historyAttachmentOwners)) {
    const remaining = owners.filter(id => !ids.includes(id))
    if (remaining.length > 0) {
      data.historyAttachmentOwners[attachmentId] = remaining
    } else {
      delete data.historyAttachmentOwners[attachmentId]
      delete data.historyAttachments[attachmentId]
    }
  }
}

/** With their sessions goes all that could tell how they ended, and a run without an end keeps its project from the bin. */
function endPlanRuns(data: DesktopState, sessionIds: readonly string[], now: number): void {
  for (const run of Object.values(data.planRuns ?? {})) {
    if (isFinishedRecord(run) || !sessionIds.includes(currentSessionId(data, run.session_id))) continue
    run.state = 'cancelled'
    run.finished_at = now
    run.updated_at = now
  }
}
