import { isProjectArchived } from '../../../common/projects/index.ts'
import { type AgentConnection, readThreadCatalog } from '../../agent/index.ts'
import { reconcileSessionCatalog } from '../catalog/reconcile.ts'
import type { SessionContext } from '../session-context.ts'
import { findDraftSession } from '../state/desktop-state.ts'
import { OwnerFence } from './owner-fence.ts'

/** A session as the browser names it. */
export interface BrowserTask {
  accountKey: string
  taskId: string
  /** The agent that acts on the browser: the task itself, or one of its sub-agents. */
  executionTaskId?: string
}

export const taskUnavailable = () => new Error('TASK_UNAVAILABLE')

/** Fails unless the task is an open session, and neither it nor its project is archived. Returns its connection. */
export async function checkBrowserTask(context: SessionContext, task: BrowserTask): Promise<AgentConnection> {
  const { taskId } = task
  const fence = new OwnerFence(context, task.accountKey)
  await fence.after(reconcileSessionCatalog(context))
  const thread = (await fence.after(readThreadCatalog(context.home, [taskId])))?.get(taskId)
  const connection = context.runtimes.get(taskId)
  const record = findDraftSession(context.data, taskId) ?? thread ?? findRecord(context, taskId)
  const project = context.findProject(connection?.projectId)
  if (!connection || record?.archived || thread?.projectArchived || (project && isProjectArchived(project))) {
    throw taskUnavailable()
  }
  return connection
}

export async function browserTaskMetadata(context: SessionContext, task: BrowserTask) {
  const { taskId, executionTaskId = taskId } = task
  const { projectId } = await checkBrowserTask(context, task)
  const child = context.agentTreeOf(taskId)?.nodes.find(({ threadId }) => threadId === executionTaskId)
  if (!child && executionTaskId !== taskId) throw taskUnavailable()
  return {
    taskTitle: findRecord(context, taskId)?.name || '未命名任务',
    projectId,
    projectName: context.projectName(projectId),
    executionName: child?.displayName ?? '主智能体',
  }
}

function findRecord({ data, sessions }: SessionContext, taskId: string) {
  return [...data.locals, ...sessions].find(({ id }) => id === taskId) ?? data.taskDirectory?.[taskId]
}
