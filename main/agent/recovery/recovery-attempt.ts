/*
 * Performs one recovery attempt against the connection and the session's queue. It first confirms
 * that old model requests were cancelled, then either reopens parked model streams and ends, or
 * settles messages, answers and the turn in that order. The first obstacle becomes the result, and
 * the coordinator decides from it whether to try again. The turn id is shared state: receipts may
 * replace it before the turn is judged. Awaited connection and session calls go through after,
 * which throws once the attempt is aborted or its session replaced.
 */
import type { RecoveryRecord } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isAnswerInDoubt, markAnswered, markRefused } from '../../../common/questions/index.ts'
import type { TurnReceipt } from '../../../common/runtime/index.ts'
import { isQueueItemLocked, pauseReasons } from '../../../common/workbench/index.ts'
import { ModelStreamError } from '../model-proxy/gateway/model-stream-error.ts'
import type { RecoverableConnection, RecoverableSession } from './recoverable-task.ts'
import { type AttemptResult, verdictOnTurn } from './recovery-rules.ts'

interface RecoveryAttemptDependencies {
  connection: RecoverableConnection
  session: RecoverableSession
  record: RecoveryRecord
  signal: AbortSignal
}

/** Why the attempt ends here, or nothing when it goes on. */
type Obstacle = Promise<AttemptResult | undefined>

/** One try to settle what an interruption has left in doubt. It sends again only what provably never arrived. */
export class RecoveryAttempt {
  /** That of the record, until a receipt names the turn that a message in doubt has started. */
  private turnId: string | null

  constructor(private readonly dependencies: RecoveryAttemptDependencies) {
    this.turnId = dependencies.record.turnId
  }

  /**
   * The first check matters because the attempt may have been aborted while it waited to be run.
   */
  async run(): Promise<AttemptResult> {
    this.checkCurrent()
    const uncancelled = await this.confirmCancellation()
    if (uncancelled) return uncancelled
    if (this.dependencies.connection.recoveringModelStreams > 0) return this.reopenModelStreams()

    // With no turn named the action is 'check', so nothing is resumed before the receipts are
    // read.
    await this.reconcile(null)
    // Each step runs only if the one before found no obstacle. The turn comes last, since an
    // accepted message or answer may have named a different one.
    const obstacle = (await this.settleMessages()) ?? (await this.settleAnswers()) ?? (await this.settleTurn())
    if (obstacle) return obstacle
    await this.resendUnsent()
    await this.restorePause()
    return { confirmed: true }
  }

  /** A model request that still runs would be charged beside the one that a resumed turn makes. */
  private async confirmCancellation(): Obstacle {
    const { connection, record, signal } = this.dependencies
    if (!record.cancelPending) return undefined
    // Without recorded requests there is nothing to ask about, so a further attempt could not
    // confirm more.
    if (!record.modelRequests?.length) {
      return { confirmed: false, permanent: true, reason: '原请求未返回回执，尚不能确认停止，已保留消息供核对。' }
    }
    const isCancelled = await this.after(connection.confirmModelCancellation(record.modelRequests, signal))
    return isCancelled ? undefined : { confirmed: false, reason: '原模型请求停止仍待确认' }
  }

  private async reopenModelStreams(): Promise<AttemptResult> {
    const { connection, session, signal } = this.dependencies
    try {
      await this.after(connection.recoverModelStreams(signal))
    } catch (error) {
      // A model stream error brings its own permanence and wait. Any other error is thrown on, and
      // the coordinator counts it as a failure that may be retried.
      if (!(error instanceof ModelStreamError)) throw error
      return { confirmed: false, reason: error.message, permanent: error.permanent, retryAfterMs: error.retryAfterMs }
    }
    // A message that the user sent meanwhile would wait for a connection that is there again.
    if (session.composer().paused === pauseReasons.recovering) await this.restorePause()
    return { confirmed: true }
  }

  private async settleMessages(): Obstacle {
    const { session } = this.dependencies
    const queue = session.composer()
    // The filter makes a separate list, so replacing queue.items inside the loop skips nothing.
    // Each outcome is persisted before the next item is asked about, so a later obstacle doesn't
    // lose it.
    for (const item of queue.items.filter(isQueueItemLocked)) {
      const { state, turnId } = await this.receiptOf(item.document.id)
      if (state === 'accepted') {
        this.turnId = turnId ?? this.turnId
        queue.items = queue.items.filter(other => other !== item)
        session.onAccepted(item)
      } else if (state === 'rejected') session.onRejected(item)
      else return { confirmed: false, reason: '原消息的接收状态仍待确认' }
      queue.revision++
      await this.after(session.persist())
    }
    return undefined
  }

  private async settleAnswers(): Obstacle {
    const { connection, session } = this.dependencies
    // Works like settleMessages, but marks the answer itself instead of changing the queue. An
    // answer without a message id can't be looked up and is passed over.
    for (const answer of Object.values(connection.state.interactions?.answers ?? {}).filter(isAnswerInDoubt)) {
      if (!answer.clientUserMessageId) continue
      const { state, turnId } = await this.receiptOf(answer.clientUserMessageId)
      if (state === 'accepted') {
        this.turnId = turnId ?? this.turnId
        markAnswered(answer)
      } else if (state === 'rejected') markRefused(answer)
      else return { confirmed: false, reason: '答复的接收状态仍待确认' }
      await this.after(session.persist())
    }
    return undefined
  }

  /**
   * Falls back on the thread's messages when the receipt is still undecided: a message found there
   * counts as accepted. One that isn't found is not taken as rejected, as it may still be on its
   * way; the caller then reports it as unconfirmed.
   */
  private async receiptOf(messageId: string): Promise<TurnReceipt> {
    const { connection, record } = this.dependencies
    let receipt = await this.after(connection.messageReceipt(messageId))
    // A pending message waits in a turn that has to run before it is taken.
    if (receipt.state === 'pending' && receipt.turnId && record.resumeExecution) {
      await this.reconcile(receipt.turnId)
      receipt = await this.after(connection.messageReceipt(messageId))
    }
    if (receipt.state === 'accepted' || receipt.state === 'rejected') return receipt
    return (await this.after(connection.hasUserMessage(messageId))) ? { ...receipt, state: 'accepted' } : receipt
  }

  private async settleTurn(): Obstacle {
    return this.turnId ? verdictOnTurn(await this.reconcile(this.turnId)) : undefined
  }

  private async resendUnsent(): Promise<void> {
    const { session, record } = this.dependencies
    const { items } = session.composer()
    // A submission that failed while still 'preparing' can be repeated without doubling a message.
    // Only the first such item is retried.
    const unsent = items.find(({ status, submission }) => status === 'failed' && submission?.phase === 'preparing')
    if (record.resumeExecution && unsent) await this.after(session.retry(unsent))
  }

  private async restorePause(): Promise<void> {
    const { session, record } = this.dependencies
    const queue = session.composer()
    // A pause that the user caused outlasts the recovery. Any other gives way to the one recorded
    // at the start: 'recovering' with a queuePause of null becomes null, and the queue moves
    // again.
    const isUsersOwn = queue.paused === pauseReasons.byUser || queue.paused === pauseReasons.stopped
    if (!isUsersOwn) queue.paused = record.queuePause ?? null
    queue.revision++
    await this.after(session.persist())
  }

  /**
   * For 'turn-1' with resumeExecution the action is 'resume', or 'resumeAfterStop' if the user
   * began the recovery. Without a turn or without resumeExecution it is 'check'.
   */
  private reconcile(turnId: string | null) {
    const { connection, record, signal } = this.dependencies
    const { generation, resumeExecution, manual } = record
    const resumption = manual ? 'resumeAfterStop' : 'resume'
    const action = turnId !== null && resumeExecution ? resumption : 'check'
    return this.after(connection.reconcileTask({ turnId, generation, signal, action }))
  }

  /**
   * The abort or a change of session can happen during the wait, so the check comes after it and
   * before the caller acts on the result.
   */
  private async after<T>(work: Promise<T>): Promise<T> {
    const result = await work
    this.checkCurrent()
    return result
  }

  private checkCurrent(): void {
    const { session, signal } = this.dependencies
    if (signal.aborted || !session.isCurrent()) throw new DesktopError('CANCELLED', '恢复已取消。')
  }
}
