/*
 * Decides whether a browser task can go on now, and tells what stands in its way.
 * browserResumeReady gives true to go on, false to wait, and throws when something has to be
 * settled first. It looks at questions and approvals, then the queue, then continue messages in
 * doubt, and asks about capacity last. browserBlockers turns those same three outcomes into data
 * and adds the open questions, so its caller gets a code where the other would throw.
 */
import { isHitlOpen } from '../../../common/questions/index.ts'
import type { BrowserBlockers } from '../../../common/workbench/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import type { AgentConnection } from '../../agent/index.ts'
import { hasAnswerInDoubt, hasFreeSlot } from '../queue/index.ts'
import type { SessionContext } from '../session-context.ts'
import { checkExecution, type Execution } from './executions.ts'
import { OwnerFence } from './owner-fence.ts'
import { type BrowserTask, checkBrowserTask } from './task-checks.ts'

export const dispatchUncertain = () => new Error('RESUME_DISPATCH_UNCERTAIN')

/** Returns false when waiting is enough, and fails when the user has to act first. */
export async function browserResumeReady(context: SessionContext, task: BrowserTask): Promise<boolean> {
  const { root, execution } = await checkExecution(context, task)
  const agents = [root, execution]
  if (agents.some(({ waitingHitl }) => waitingHitl)) throw new Error('HITL_PENDING')
  if (agents.some(({ state }) => state.approvals.length > 0)) throw new Error('APPROVAL_PENDING')
  checkQueue(context, task.taskId)
  await settleContinueMessages(context, task, root)

  const { status } = root.state
  if (status === 'starting' || status === 'stopping') return false
  // A running root needs no new slot, so capacity counts only when it would have to be started.
  return status === 'running' || hasFreeSlot(context)
}

export async function browserBlockers(context: SessionContext, task: BrowserTask): Promise<BrowserBlockers> {
  const fence = new OwnerFence(context, task.accountKey)
  const { root, execution } = await checkExecution(context, task)
  // The Set keeps one connection when the root itself is the executing agent, so its questions
  // aren't listed twice.
  const pending = [...new Set([root, execution])].flatMap(openQuestions)
  // Ready becomes no code, waiting becomes EXECUTION_CAPACITY, and a thrown error becomes its
  // message. That would also turn a change of account into a mere code, which is why the fence is
  // asked again before the result is returned.
  const code = await browserResumeReady(context, task).then(ready => (ready ? '' : 'EXECUTION_CAPACITY'), messageOf)
  fence.check()
  return { pending, ...(code && { code }) }
}

/** A look that fails has found nothing. */
export function hasArrived(root: AgentConnection, clientUserMessageId: string): Promise<boolean> {
  return root.hasUserMessage(clientUserMessageId).catch(() => false)
}

function checkQueue({ data }: SessionContext, taskId: string): void {
  const { editingId, items = [] } = data.composers[taskId] ?? {}
  if (editingId) throw new Error('QUEUE_EDITING')
  if (data.pending[taskId] || items.some(({ status }) => status === 'uncertain') || hasAnswerInDoubt(data, taskId)) {
    throw dispatchUncertain()
  }
}

async function settleContinueMessages(context: SessionContext, task: BrowserTask, root: AgentConnection) {
  for (const [id, { internalControl }] of Object.entries(root.userMessages)) {
    if (internalControl?.status !== 'uncertain') continue
    const isInHistory = await hasArrived(root, id)
    // The account or the archive state may have changed during the look into the history, so the
    // task is checked again before its message is changed and saved.
    await checkBrowserTask(context, task)
    // A failed look counts as not found, so it ends here too and the message stays uncertain.
    if (!isInHistory) throw dispatchUncertain()
    internalControl.status = 'accepted'
    await context.persist()
  }
}

function openQuestions({ state }: Execution): BrowserBlockers['pending'] {
  const executionTaskId = state.threadId ?? ''
  return Object.values(state.interactions?.hitl ?? {})
    .filter(isHitlOpen)
    .map(({ key, revision, input, status }) => ({ key, revision, purpose: input.purpose, status, executionTaskId }))
}
