/*
 * Refuses to archive a project while work of it is under way, and throws at the first thing found.
 * Open sessions are checked first, from memory, and then the project's unarchived threads page by
 * page. The ids gathered on the way are then searched for queued messages and waits, and plan runs
 * and active plans come last.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { isBusyStatus } from '../../../common/workbench/index.ts'
import { threadPages } from '../catalog/listings.ts'
import { hasBusySubAgent, isExecuting } from '../open/assert-idle.ts'
import { hasActiveAgentPlan } from '../plans/active-plans.ts'
import { isFinishedRecord } from '../plans/remote-task-record.ts'
import type { SessionContext } from '../session-context.ts'
import { isArchivedSession } from '../state/desktop-state.ts'

/** An archived project is in no list, so nothing of it may be left running or waiting. */
export async function assertProjectArchivable(context: SessionContext, projectId: string): Promise<void> {
  await assertProjectAtRest(context, projectId)
  if (await hasActiveAgentPlan(context, projectId)) {
    throw new DesktopError('PROJECT_ACTIVE_PLAN', '请先暂停关联的智能体计划。')
  }
}

/** As much of it as can be told without the list of plans. */
export async function assertProjectAtRest(context: SessionContext, projectId: string): Promise<void> {
  const open = [...context.runtimes].flatMap(([id, connection]) => (connection.projectId === projectId ? id : []))
  if (open.some(id => isAtWork(context, id))) throw projectBusy('请先处理项目中的执行或等待输入。')

  // A session may come up again in the pages below. Repeated ids do no harm, since the list only
  // feeds a search for a first match.
  const ids = [...open, ...context.data.locals.flatMap(row => (row.projectId === projectId ? row.id : []))]
  const paging = { repeatedCursorText: '项目状态分页异常，请重试。' }
  for await (const threads of threadPages(context, { projectId, archived: false }, paging)) {
    if (threads.some(({ status }) => isBusyStatus(status.type) || String(status.type) === 'inProgress'))
      throw projectBusy('项目中仍有运行任务。')
    ids.push(...threads.map(({ id }) => id))
  }
  // This has to follow the paging, because a session that isn't open may still hold a queue, and
  // its id may come only from a page.
  if (ids.some(id => hasSomethingWaiting(context, id))) throw projectBusy('请先处理项目中的待发送内容或等待输入。')

  // Finished runs may stay among the records, so only an unfinished one blocks the project.
  const runs = Object.values(context.data.planRuns ?? {})
  if (runs.some(run => run.project_id === projectId && !isFinishedRecord(run))) throw projectBusy('项目计划仍在执行。')
}

function isAtWork(context: SessionContext, sessionId: string): boolean {
  // An open question counts as work even if nothing is executing at the moment.
  const asksQuestion = context.runtimes.get(sessionId)?.waitingHitl
  return asksQuestion || isExecuting(context, sessionId) || hasBusySubAgent(context, sessionId)
}

/** What a session in the bin holds back sends nothing, and couldn't be dealt with there. */
function hasSomethingWaiting(context: SessionContext, sessionId: string): boolean {
  const { data } = context
  if (isArchivedSession(data, sessionId)) return false
  // A message taken out for editing counts too: a queue with no items but an editingId still
  // blocks the project.
  const queue = data.composers[sessionId]
  return Boolean(
    data.pending[sessionId] || queue?.items.length || queue?.editingId || context.waitingAttention(sessionId),
  )
}

const projectBusy = (message: string) => new DesktopError('PROJECT_BUSY', message)
