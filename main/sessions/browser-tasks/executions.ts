import type { AgentConnection } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'
import { type BrowserTask, checkBrowserTask, taskUnavailable } from './task-checks.ts'

/** The agent that acts on a task's browser: the task's own connection, or a sub-agent's. */
export type Execution = Pick<AgentConnection, 'state' | 'hitl' | 'waitingHitl' | 'reconcileHitl'> & {
  stop(): Promise<unknown>
}

/** The browser's own check that a request is still wanted. It is run after every wait. */
export type ControlCheck = () => unknown

export function findExecution({ runtimes }: SessionContext, task: BrowserTask): Execution | undefined {
  const { taskId, executionTaskId = taskId } = task
  const root = runtimes.get(taskId)
  if (executionTaskId === taskId) return root
  return root?.agentTree?.drivers.find(({ state }) => state.threadId === executionTaskId)
}

export async function checkExecution(context: SessionContext, task: BrowserTask) {
  const root = await checkBrowserTask(context, task)
  const execution = findExecution(context, task)
  if (!execution) throw taskUnavailable()
  return { root, execution }
}
