/*
 * Runs a plan of this computer in a session, either a new one or one that exists, and stops it
 * when its time window ends. Both ways lead through `composerAction` with `sendNow`, so a plan's
 * message takes the path of one that the user sends. The caller gets the session's id and, while
 * the turn is active, the turn's id, which it can use to follow or stop the run.
 */
import { isActiveStatus } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { makeAgentPolicy } from '../../../common/settings/index.ts'
import { newComposerQueue, pauseQueue, pauseReasons, type SessionRow } from '../../../common/workbench/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { findThread } from '../catalog/listings.ts'
import { addDraftSession } from '../home/index.ts'
import { threadRow } from '../lists/thread-row.ts'
import { isExecuting } from '../open/assert-idle.ts'
import { composerAction, composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { currentSessionId, updateLocalSession } from '../state/desktop-state.ts'

export interface LocalPlanRun {
  title: string
  /** What the agent is to do. */
  note: string
  projectId: string
  sessionTarget: 'existing' | 'new'
  /**
   * When given, this session is used even if `sessionTarget` is `new`.
   */
  sessionId?: string | null
  /** Given when the plan's executions are recorded, so that the agent reports its result. */
  localPlan?: { planId: string; executionId: string }
}

export interface StartedPlanRun {
  /** A draft's id as long as no turn has started. */
  sessionId: string
  projectId: string
  turnId?: string
}

const maxTitleLength = 100
const maxPreviewLength = 240

export async function runLocalPlan(context: SessionContext, request: LocalPlanRun): Promise<StartedPlanRun> {
  const { projectId } = request
  // Trimmed before the check, so that blanks alone count as empty. The title is also cut to its
  // limit, while the note keeps its full length.
  const run = { ...request, title: cutText(request.title.trim(), maxTitleLength), note: request.note.trim() }
  if (!run.title || !run.note) throw invalidInput('本地计划需要名称和执行内容。')
  if (!context.findActiveProject(projectId)) {
    throw new DesktopError('PROJECT_REQUIRED', '本地计划需要一个可执行的项目。')
  }
  const isForExisting = run.sessionTarget === 'existing' || run.sessionId
  const connection = await (isForExisting ? runInSession(context, run) : runInNewSession(context, run))
  const { status, turnId } = connection.state
  // Asked after the run, because a draft gets its thread's id once its turn starts.
  const sessionId = context.idOf(connection) ?? ''
  return { sessionId, projectId, ...(turnId && isActiveStatus(status) && { turnId }) }
}

/** Returns a session of that project that isn't archived. */
export async function planSession(context: SessionContext, projectId: string, sessionId: string): Promise<SessionRow> {
  const { data } = context
  const id = currentSessionId(data, sessionId)
  // Sessions that the state itself holds are tried first, which spares a look at the threads.
  const local = data.locals.find(row => row.id === id && row.projectId === projectId && !row.archived)
  if (local) return local
  const thread = await findThread(context, id)
  // A thread that wasn't found fails here too, as `undefined` is no project's id.
  if (thread?.projectId !== projectId || thread.archived) {
    throw new DesktopError('INVALID_THREAD', '所选会话不属于该项目或已归档。')
  }
  return threadRow(data, thread, false)
}

/** For the end of a plan's window. What is still queued waits for the user. */
export async function stopLocalPlan(context: SessionContext, sessionId: string): Promise<void> {
  const fence = context.fence()
  const id = currentSessionId(context.data, sessionId)
  const connection = await fence.after(context.getRuntime(id, true))
  // Without an active turn nothing is paused or stopped, so a second call for the same window
  // changes nothing.
  if (!isActiveStatus(connection.state.status)) return
  // Paused and saved before the stop, so that the end of the turn doesn't let the next queued item
  // start.
  pauseQueue(composerOf(context.data, id), pauseReasons.planWindowEnded)
  await fence.after(context.persist())
  await fence.after(connection.stop(true))
  delete context.data.pending[id]
  context.events.emit('change')
}

/** The plan's message goes as an item of its own, so what the user has half written there stays. */
async function runInSession(context: SessionContext, run: LocalPlanRun): Promise<AgentConnection> {
  // Happens when the target is `existing` but no id came with it.
  if (!run.sessionId) throw new DesktopError('SESSION_REQUIRED', '请选择要继续使用的会话。')
  const fence = context.fence()
  const { id: sessionId } = await fence.after(planSession(context, run.projectId, run.sessionId))
  const connection = await fence.after(context.getRuntime(sessionId, true))
  // Asked once the connection is open, so that a turn found while loading the thread counts too.
  if (isExecuting(context, sessionId)) {
    throw new DesktopError('SESSION_BUSY', '所选会话正在执行或等待处理，请选择空闲会话。')
  }
  const draft = { text: messageOf(run), attachments: [] }
  await composerAction(context, { sessionId, operation: { type: 'sendNow' }, needNotBeOpen: true, draft })
  return connection
}

async function runInNewSession(context: SessionContext, run: LocalPlanRun): Promise<AgentConnection> {
  const fence = context.fence('SESSION_CHANGED', '账号已变更。')
  // The settings and the account come first. If either fails, no empty draft is left behind in the
  // list.
  const settings = await fence.after(context.readSettings())
  await fence.checkAccount()
  const sessionId = addDraftSession(context, {
    projectId: run.projectId,
    policy: makeAgentPolicy(settings.maxConcurrentSubagents),
    queue: newComposerQueue(settings.defaultExecutionPermission, settings.defaultAgentEffort, settings.defaultModel),
    text: messageOf(run),
  })
  // The preview shows the start of the note alone, without the paragraph that `messageOf` may add
  // for the agent.
  updateLocalSession(context.data, sessionId, { name: run.title, preview: cutText(run.note, maxPreviewLength) })
  const connection = await fence.after(context.getRuntime(sessionId, true))
  // Needs no `draft`, unlike the send in an existing session: the message already went into the
  // new session's composer with `addDraftSession`.
  await composerAction(context, { sessionId, operation: { type: 'sendNow' }, needNotBeOpen: true })
  return connection
}

/**
 * The paragraph with the two ids is added only if executions are recorded. The agent needs them to
 * say which execution its result belongs to.
 */
function messageOf({ note, localPlan }: LocalPlanRun): string {
  if (!localPlan) return note
  const { planId, executionId } = localPlan
  return `${note}\n\n【本机计划执行上下文】计划 ${planId}，本次执行 ${executionId}。完成全部工作后，使用 vrd_local_plan_record_result 回填最终结果摘要；不要回填执行过程或中间推理。`
}
