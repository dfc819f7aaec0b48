/*
 * Sends the agent a hidden message that lets it go on after a human step. In the session queue,
 * continueBrowser checks the request, the readiness and the execution, then hands over to
 * continueSubAgent or continueRoot. The root's message is stored before it is sent and its status
 * afterwards, so that a later request can tell whether another message may go out.
 */
import type { InternalControl } from '../../../common/conversation/index.ts'
import { type AgentConnection, wasNotSubmitted } from '../../agent/index.ts'
import { composerOf } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { type ControlCheck, checkExecution, type Execution } from './executions.ts'
import { OwnerFence } from './owner-fence.ts'
import { browserResumeReady, dispatchUncertain, hasArrived } from './resume-readiness.ts'
import { type BrowserTask, taskUnavailable } from './task-checks.ts'

const text = '我已完成网页人工操作，允许继续当前网页任务。宿主已重新观察网页，请获取最新观察引用后继续之前的工作。'

export interface Continuation {
  operationId: string
  executionTaskId: string
  attemptId: string
  check: ControlCheck
}

/** Tells the agent, in a message that is never shown, that the human step is done. */
export async function continueBrowser(context: SessionContext, task: BrowserTask, request: Continuation) {
  const { taskId } = task
  const fence = new OwnerFence(context, task.accountKey)
  // Joins the browser's check with the account's, so both are made wherever the request is passed
  // on.
  async function check(): Promise<void> {
    await request.check()
    fence.check()
  }

  await context.queue.run(async () => {
    await check()
    if (!(await browserResumeReady(context, task))) throw new Error('EXECUTION_CAPACITY')
    const { root, execution } = await checkExecution(context, task)
    // Readiness and execution were waited for, and the request may have been given up or the
    // account changed meanwhile.
    await check()
    if (root.state.threadId !== taskId) throw taskUnavailable()
    if (execution !== root) return continueSubAgent(root, execution, { ...request, check })
    // A turn started by this message runs with the permission chosen in the task's composer.
    root.permission = composerOf(context.data, taskId).permission
    await fence.after(continueRoot(context, root, { ...request, check }))
  })
}

async function continueSubAgent(root: AgentConnection, child: Execution, request: Continuation): Promise<void> {
  if (!root.agentTree) throw taskUnavailable()
  const { status } = await root.agentTree.control({
    rootThreadId: root.state.threadId ?? '',
    targetThreadId: request.executionTaskId,
    clientActionId: request.attemptId,
    operation: 'followup',
    expectedTurnId: child.state.turnId,
    input: [{ type: 'text', text }],
  })
  // The receipt does not prove that nothing reached the child, so the caller is told that the
  // outcome is in doubt.
  if (status === 'failed' || status === 'cancelled') throw dispatchUncertain()
  await request.check()
}

async function continueRoot(context: SessionContext, root: AgentConnection, request: Continuation): Promise<void> {
  const { operationId, attemptId, check } = request
  // Taken before the first wait, so that the end can tell whether the state is still the one this
  // message was put into.
  const fence = context.stateFence()
  const clientUserMessageId = context.newId()
  const message = { text, attachments: [], clientUserMessageId }
  const control: InternalControl = {
    source: 'browser_resume',
    visibility: 'internal_control',
    operationId,
    attemptId,
    status: 'sending',
  }
  // Stored as 'sending' before it goes out, so the saved state knows of the message even if the
  // process ends during the send.
  root.userMessages[clientUserMessageId] = { text, attachments: [], internalControl: control }
  let mayHaveLeft = false
  const hooks = {
    async onMessageDispatch() {
      // The last check before sending. If it fails, mayHaveLeft stays false and the message counts
      // as rejected.
      await check()
      mayHaveLeft = true
    },
  }
  try {
    await context.persist()
    await check()
    await (root.state.status === 'running' ? root.steer(message, hooks) : root.start(message, hooks))
    control.status = 'accepted'
  } catch (error) {
    // A message in doubt that counted as refused would be sent a second time.
    control.status = mayHaveLeft && !wasNotSubmitted(error) ? 'uncertain' : 'rejected'
    // A doubtful message counts as accepted if the history has it. The fence is asked first, so
    // the history is not consulted for a state that has been replaced.
    if (control.status === 'rejected' || !fence.holds || !(await hasArrived(root, clientUserMessageId))) throw error
    control.status = 'accepted'
  } finally {
    // Runs after success and failure alike, but does not persist once the state has been replaced.
    if (fence.holds) await context.persist()
    context.events.emit('change')
  }
}
