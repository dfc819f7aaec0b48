// What `main/remote` uses of the manager's insides. No other subsystem needs any of it.

export { fitsHandoff, trimItemsForHandoff } from './accessors/handoff-items.ts'
export { findThread, listThreads, loadProjects, threadPages } from './catalog/listings.ts'
export { stopNow } from './open/stop-session.ts'
export { symbolTableOf } from './open/sub-agent-records.ts'
export { listPlans } from './plans/active-plans.ts'
export { checkPlanRunAuthorization } from './plans/plan-run-authorization.ts'
export { isFinishedRecord, type PlanRunRecord, updateRemoteTaskRecord } from './plans/remote-task-record.ts'
export type { SessionContext } from './session-context.ts'
export {
  currentSessionId,
  type DesktopState,
  findDraftSession,
  formerSessionIds,
  isHiddenThread,
  updateLocalSession,
} from './state/desktop-state.ts'
export { assertProjectAtRest } from './workbench/assert-project-archivable.ts'
export { homeCommands } from './workbench/home-kinds.ts'
export { topicKinds } from './workbench/topic-kinds.ts'
