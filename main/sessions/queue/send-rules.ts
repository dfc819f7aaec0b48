import { type ConversationState, isOccupied, isRecovering } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { type ComposerQueue, pauseReasons, type QueueItem } from '../../../common/workbench/index.ts'
import { hasUncertainItem } from './queue-items.ts'

export interface SendFacts {
  queue: ComposerQueue
  state: Pick<ConversationState, 'status' | 'approvals' | 'recovery'>
  /** The mark of an unconfirmed send from an older state file. */
  hasPendingMark: boolean
}

export interface DrainFacts extends SendFacts {
  hasActiveChild: boolean
  /** Only for a queue that a phone or the cloud feeds. */
  cloud?: { hasAccess: boolean; isAnotherSessionBusy: boolean }
}

/** The item that may go by itself now. One that failed or is uncertain holds back all behind it. */
export function nextToDrain({
  queue,
  state,
  hasPendingMark,
  hasActiveChild,
  cloud,
}: DrainFacts): QueueItem | undefined {
  if (cloud && (!cloud.hasAccess || cloud.isAnotherSessionBusy)) return undefined
  if (queue.paused || queue.editingId || hasPendingMark || isRecovering(state.recovery)) return undefined
  if (isOccupied(state) || hasActiveChild) return undefined
  const [head] = queue.items
  return head?.status === 'queued' ? head : undefined
}

export interface DispatchFacts extends SendFacts {
  item: QueueItem
  /** The user asked for this very send. */
  manual: boolean
  waitingHitl: boolean
  hasAnswerInDoubt: boolean
}

/** Returns the pause with which the item has to wait, or nothing when it may go. Throws when it must not. */
export function reasonToDefer(facts: DispatchFacts): string | undefined {
  const { queue, item, state } = facts
  const isRecoveryRetry = !facts.manual && item.status === 'failed' && item.submission?.phase === 'preparing'
  if (isRecovering(state.recovery) && !isRecoveryRetry) return pauseReasons.recovering
  if (item.status !== 'queued' && item.status !== 'failed') {
    throw new DesktopError('QUEUE_LOCKED', '消息正在编辑、提交或等待核对。')
  }
  if (facts.hasAnswerInDoubt) throw new DesktopError('ANSWER_UNCERTAIN', '请先核对异步答复的发送结果。')
  if (facts.hasPendingMark || hasUncertainItem(queue))
    throw new DesktopError('QUEUE_UNCERTAIN', '请先核对未确认的发送。')
  return facts.waitingHitl || isBetweenStates(state) ? pauseReasons.busy : undefined
}

/** Neither a new turn nor a steer is possible. */
export function isBetweenStates({ status, approvals }: SendFacts['state']): boolean {
  return approvals.length > 0 || status === 'starting' || status === 'stopping'
}
