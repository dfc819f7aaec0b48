/*
 * Switches a session's model in steps and records the choice in the queue last, after the runtime
 * has taken it. The same check runs before the runtime is fetched, after that and after the
 * selection, since a turn, a message or a stop can come in during each wait. A failed check throws
 * and leaves the queue's model as it was.
 */
import { isActiveStatus, isOccupied, type UserMessageRecord } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isHitlOpen } from '../../../common/questions/index.ts'
import type { ComposerQueue } from '../../../common/workbench/index.ts'
import { checkModelId } from './message-checks.ts'
import type { QueueHost } from './queue-host.ts'
import { SessionFence } from './session-fence.ts'
import { commit, composerOf, hasAnswerInDoubt, stopVersionOf } from './session-records.ts'

const changedText = '账号或会话已变化，请重新选择模型。'

/** Another model means another runtime, so nothing of the session may run or wait to be sent. */
export async function switchModel(host: QueueHost, sessionId: string, value: unknown): Promise<void> {
  const model = checkModelId(value)
  const queue = composerOf(host.data, sessionId)
  const fence = new SessionFence(host, changedText, () => [
    host.data.sessionId,
    host.data.composers[sessionId],
    queue.revision,
    stopVersionOf(host, sessionId),
  ])
  // The first call compares the current runtime with itself. Later calls pass the one that was
  // fetched, so a runtime replaced during a wait ends the switch.
  const check = async (connection = host.runtimes.get(sessionId)) => {
    await fence.checkAccount()
    if (connection && host.runtimes.get(sessionId) !== connection)
      throw new DesktopError('SESSION_CHANGED', changedText)
    if (isExecuting(host, sessionId) || holdsMessages(queue, host.clock.now()) || awaitsOutcome(host, sessionId)) {
      throw new DesktopError('MODEL_SWITCH_BUSY', '请先结束当前任务，并处理待发送或待确认的消息后再切换模型。')
    }
  }

  await check()
  const connection = await host.getRuntime(sessionId, false, model)
  await check(connection)
  await connection.selectModel(model)
  await check(connection)
  // No check can follow, because `commit` raises the revision that the fence watches.
  queue.model = model
  await commit(host, queue)
}

function isExecuting(host: QueueHost, sessionId: string): boolean {
  const connection = host.runtimes.get(sessionId)
  if (!connection) return false
  const tree = host.agentTreeOf(sessionId)
  // A tree with an error counts as busy, as it can't show that the sub-agents are at rest.
  if (isOccupied(connection.state) || connection.waitingHitl || tree?.error) return true
  return tree?.nodes.some(child => child.waitingInput || isActiveStatus(child.status)) ?? false
}

function holdsMessages({ items, editingId, backup, removed }: ComposerQueue, now: number): boolean {
  // A removed message can still come back until it expires: with `expires` at 5000 it blocks at
  // 4999, but no longer at 5000.
  return items.length > 0 || Boolean(editingId || backup) || (removed !== undefined && removed.expires > now)
}

function awaitsOutcome(host: QueueHost, sessionId: string): boolean {
  const { data } = host
  if (host.waitingAttention(sessionId) || data.pending[sessionId] || hasAnswerInDoubt(data, sessionId)) return true
  const questions = Object.values(data.interactions[sessionId]?.hitl ?? {})
  return questions.some(isHitlOpen) || Object.values(data.userMessages[sessionId] ?? {}).some(isUnsettled)
}

function isUnsettled({ pendingSteer, internalControl }: UserMessageRecord): boolean {
  // An accepted steer blocks the switch as well as one in doubt.
  if (pendingSteer && pendingSteer.status !== 'interrupted') return true
  return internalControl?.status === 'sending' || internalControl?.status === 'uncertain'
}
