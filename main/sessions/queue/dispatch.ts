/*
 * Takes one queued message through sending, from the checks before it to the record of its
 * outcome. The checks settle whether it must wait, which model it uses and whether its files are
 * there. The item is then saved as `sending` and handed to the connection, which calls back when a
 * thread has started and again just before the message leaves. The item's phase tells a later
 * failure whether the message may have left, and the stop version taken at the start reveals a
 * stop in between. Success removes the item, while failure marks it and pauses the queue.
 */
import { realpath } from 'node:fs/promises'
import type { UserMessageRecord } from '../../../common/conversation/index.ts'
import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import {
  type ComposerQueue,
  type DraftContent,
  documentToDraft,
  pauseReasons,
  type QueueItem,
} from '../../../common/workbench/index.ts'
import { classifySubmissionFailure, isRecoverableRuntimeFailure } from '../../agent/index.ts'
import { adoptThread } from './adopt-thread.ts'
import { checkModelId } from './message-checks.ts'
import type { QueueHost, SendingConnection } from './queue-host.ts'
import { takeOut } from './queue-items.ts'
import { reasonToDefer } from './send-rules.ts'
import { keepForHistory, userMessageRecord } from './sent-message.ts'
import { SessionFence } from './session-fence.ts'
import { commit, composerOf, hasAnswerInDoubt, hasFreeSlot, stopVersionOf } from './session-records.ts'

export interface DispatchOptions {
  /** The user asked for this very send. Only such a send steers a running turn. */
  manual?: boolean
  /**
   * A success then lifts the pause even if other items remain. Otherwise it is lifted when the
   * queue has become empty.
   */
  clearPause?: boolean
  /** A queue of this one item, in place of the session's. */
  privateQueue?: ComposerQueue
}

/** Sends one item, or pauses the queue when it has to wait. A failure is recorded in the item before it is thrown. */
export async function dispatch(
  host: QueueHost,
  sessionId: string,
  item: QueueItem,
  options: DispatchOptions = {},
): Promise<void> {
  // Read before the first wait, so that a stop during getRuntime already counts against this send.
  const stopVersion = stopVersionOf(host, sessionId)
  const fence = new SessionFence(host)
  const queue = options.privateQueue ?? composerOf(host.data, sessionId)
  const isRemote = options.privateQueue !== undefined || host.data.cloudQueues?.[sessionId] === true
  const connection = await fence.after(host.getRuntime(sessionId, isRemote))
  await new Dispatch({ host, fence, connection, queue, item, stopVersion, ...options }, sessionId).run()
}

interface DispatchDependencies extends DispatchOptions {
  host: QueueHost
  fence: SessionFence
  connection: SendingConnection
  queue: ComposerQueue
  item: QueueItem
  stopVersion: number
}

const stopped = (cause?: unknown) =>
  new DesktopError('TURN_STOPPED', '本次发送已停止，消息已保留。', undefined, { cause })

class Dispatch {
  private readonly message: DraftContent
  private readonly steers: boolean

  constructor(
    private readonly dependencies: DispatchDependencies,
    /** Becomes the thread's id when this send starts the thread. */
    private sessionId: string,
  ) {
    this.message = documentToDraft(dependencies.item.document)
    // Decided once, since the model rules, the slot check and the final call must agree even if
    // the turn ends in between.
    this.steers = dependencies.connection.state.status === 'running'
  }

  async run(): Promise<void> {
    const { host, connection, queue, item, manual = false } = this.dependencies
    const deferral = reasonToDefer({
      queue,
      item,
      manual,
      state: connection.state,
      waitingHitl: connection.waitingHitl,
      hasPendingMark: Boolean(host.data.pending[this.sessionId]),
      hasAnswerInDoubt: hasAnswerInDoubt(host.data, this.sessionId),
    })
    if (deferral) return this.pause(deferral)
    // An automatic send leaves item and queue untouched while a turn runs, so the message stays
    // queued without a pause.
    if (this.steers && !manual) return
    await this.settleModel()
    // Checked after the model, whose lookup may wait. Steering uses the running turn's slot and
    // needs no other.
    if (!this.steers && !hasFreeSlot(host)) return this.pause(pauseReasons.executionLimit)
    await this.restoreFiles()
    await this.send()
  }

  private async settleModel(): Promise<void> {
    const { host, fence, connection, item } = this.dependencies
    // A steered message has to fit the model that the turn runs with, so that one comes first. For
    // a new turn the order is reversed and starts with the queue's choice: with A in the queue and
    // B in the state, steering takes B and a new turn takes A.
    const turnModel = connection.state.model ?? connection.selectedModel
    if (this.steers && item.model && item.model !== turnModel) {
      throw new DesktopError('MODEL_TURN_MISMATCH', '引导消息的模型与当前轮次不同，请保留到下一轮发送。')
    }
    if (item.model) return
    try {
      const model = this.steers ? turnModel : await this.modelForNewTurn()
      const code = this.steers || connection.state.modelReady ? 'MODEL_UNAVAILABLE' : 'MODEL_CONFIG_REQUIRED'
      if (!model) throw new DesktopError(code, '当前模型未配置或不可用，消息已保留。')
      // Stored in the item, so that a retry uses the same model whatever the queue has by then.
      item.model = checkModelId(model)
    } catch (error) {
      const text = error instanceof DesktopError ? error.message : '模型暂不可用，消息尚未发送，请稍后重试。'
      // If the runtime was replaced meanwhile, the failure says nothing about the current one, and
      // the item is left alone.
      if (fence.holds && host.runtimes.get(this.sessionId) === connection) await this.fail('failed', text)
      throw error
    }
  }

  private async modelForNewTurn(): Promise<string | undefined> {
    const { host, connection, queue } = this.dependencies
    const known = () => queue.model ?? connection.selectedModel ?? connection.state.model
    if (known()) return known()
    // A replaced runtime or a stop during the lookup ends the send here, before a model is written
    // into the item.
    const fence = new SessionFence(host, undefined, () => [host.runtimes.get(this.sessionId), this.wasStopped])
    await connection.modelStatus()
    await fence.checkAccount()
    return known()
  }

  private async restoreFiles(): Promise<void> {
    const { fence, connection } = this.dependencies
    try {
      await connection.restoreAttachments(this.message.attachments)
      // Called for its rejection when the directory does not exist. The resolved path is not used.
      await realpath(connection.state.workspace?.path ?? '')
    } catch (cause) {
      const text = '本地目录或附件不可用，请恢复目录或重新编辑附件。'
      if (fence.holds) await this.fail('failed', text)
      throw new DesktopError('QUEUE_FILES_UNAVAILABLE', text, undefined, { cause })
    }
    // The two waits above do not go through the fence, so it is checked before the message is
    // recorded.
    fence.check()
  }

  private async send(): Promise<void> {
    const { host, fence } = this.dependencies
    const record = this.recordMessage()
    this.applyPermissions()
    try {
      await this.markSending()
      await this.handOver()
      // Without the fence the data now belongs to another state of the app, and the success is not
      // written into it.
      if (fence.holds) await this.recordSuccess(record)
    } catch (failure) {
      const error = this.isEffectOfStop(failure) ? stopped(failure) : failure
      // A closed account's file keeps the item as `sending`, which is repaired when it is loaded again.
      if (fence.holds) await this.recordFailure(record, error)
      throw error
    } finally {
      host.events.emit('change')
    }
  }

  private recordMessage(): UserMessageRecord {
    const { host, connection, item } = this.dependencies
    const { turnId } = connection.state
    // Ties the message to the turn it steers, which lets the outcome be noted in the record
    // afterwards.
    const steer = this.steers && turnId ? { turnId, sentAt: host.clock.now() } : undefined
    const record = userMessageRecord(this.message, steer)
    connection.userMessages[item.document.id] = record
    return record
  }

  private applyPermissions(): void {
    const { host, connection, queue, item } = this.dependencies
    const remote = host.data.remoteMessageOptions?.[item.document.id]
    const asked = remote?.permission
    // Both full values set no cloud permission. It is assigned at every send, so that a limit from
    // an earlier message does not linger.
    connection.cloudPermission = asked === 'full' || asked === 'full_control' ? undefined : asked
    if (remote) host.data.remoteSessionOptions = { ...host.data.remoteSessionOptions, [this.sessionId]: remote }
    // A permission kept in the item by an earlier attempt wins over the queue's current one.
    // markSending stores the result in the item again, so it must run after this.
    connection.permission = item.submission?.permission ?? queue.permission
  }

  private async markSending(): Promise<void> {
    const { host, fence, connection, queue, item } = this.dependencies
    item.status = 'sending'
    item.submission = { phase: 'preparing', startedAt: host.clock.now(), permission: connection.permission }
    delete item.error
    // Saved before the hand-over, so the disk shows that a send is under way.
    await fence.after(commit(host, queue))
    host.events.emit('change')
  }

  private async handOver(): Promise<void> {
    const { host, connection, item } = this.dependencies
    // The save above waits, and a stop may have come in during it.
    if (this.wasStopped) throw new DesktopError('TURN_STOPPED', '本次发送已被停止，消息保留在队列中。')
    const input = {
      text: this.message.text,
      attachments: this.message.attachments.map(({ id }) => id),
      clientUserMessageId: item.document.id,
      effort: item.effort,
    }
    host.events.emit('browser-user-message-starting', this.sessionId, item.document.id)
    const hooks = {
      onThreadStarted: (threadId: string) => this.onThreadStarted(threadId),
      onMessageDispatch: () => this.onMessageDispatch(),
    }
    // Only a start is given the model. A steered message joins a turn that has one, which
    // settleModel has compared.
    await (this.steers ? connection.steer(input, hooks) : connection.start({ ...input, model: item.model }, hooks))
  }

  private async onThreadStarted(threadId: string): Promise<void> {
    const { host, fence, connection } = this.dependencies
    fence.check()
    // The session already has this thread's id, so there is nothing to move.
    if (threadId === this.sessionId) return
    const name = adoptThread(host, { oldId: this.sessionId, threadId, connection, message: this.message })
    // Must directly follow the adoption, which moved the stop version to the new id. Under the old
    // id wasStopped would miss a later stop.
    this.sessionId = threadId
    await fence.after(host.persist())
    // The name is a convenience, so a failed rename is logged and the send goes on.
    await connection.renameThread(name).catch(error => host.events.emit('diagnostic', error))
  }

  /** The last moment at which the message is known not to have left. */
  private async onMessageDispatch(): Promise<void> {
    const { host, fence, queue, item } = this.dependencies
    if (!item.submission) return
    try {
      this.checkMayLeave()
      // Saved before the message leaves, so an item stored as `preparing` is known not to have
      // gone out.
      item.submission.phase = 'dispatching'
      await fence.after(commit(host, queue))
      await fence.checkAccount()
      // Repeats the check because the save and the account check both wait. After this the
      // connection is free to send.
      this.checkMayLeave()
    } catch (error) {
      // The message was held back, and without the reset the failure would be classed as one after
      // it left.
      item.submission.phase = 'preparing'
      throw error
    }
  }

  private checkMayLeave(): void {
    this.dependencies.fence.check()
    if (this.wasStopped) throw stopped()
  }

  private async recordSuccess({ pendingSteer }: UserMessageRecord): Promise<void> {
    const { host, fence, queue, item, clearPause } = this.dependencies
    // A stop during the send makes the steer count as interrupted, even though the runtime took
    // the message.
    if (pendingSteer?.status === 'sending') pendingSteer.status = this.wasStopped ? 'interrupted' : 'accepted'
    takeOut(queue, item)
    if (clearPause || queue.items.length === 0) queue.paused = null
    keepForHistory(host.data, this.sessionId, this.message.attachments)
    try {
      await fence.after(commit(host, queue))
      await host.list()
    } catch (error) {
      // The runtime has the message. Told that the send failed, the user would send it a second time.
      host.events.emit('diagnostic', error)
    }
  }

  private async recordFailure(record: UserMessageRecord, error: unknown): Promise<void> {
    const { host, connection, item } = this.dependencies
    // The phase decides how the error is read: the message either failed or is uncertain.
    const outcome = classifySubmissionFailure(error, item.submission?.phase)
    // A message that surely failed steers nothing, so its mark goes. An uncertain one keeps the
    // mark for a later check.
    if (outcome.status === 'failed') delete record.pendingSteer
    else if (record.pendingSteer) record.pendingSteer.status = 'uncertain'
    // Comes before the recovery, so the outcome is stored even if the recovery fails.
    await this.fail(outcome.status, outcome.error)
    if (!isRecoverableRuntimeFailure(error)) return
    const { threadId, turnId } = connection.state
    // After a stop it's only found out what became of the message. Nothing that was stopped goes on by itself.
    const resumeExecution = !this.wasStopped
    const queuePause = resumeExecution ? null : pauseReasons.stopped
    const request = { threadId: threadId ?? '', turnId, manual: false, resumeExecution, queuePause }
    await host.recoveries.get(connection)?.coordinator.begin(request)
  }

  /** The connection only knows that something has changed under it, and would tell the user of another account. */
  private isEffectOfStop(failure: unknown): boolean {
    const { fence, item } = this.dependencies
    // All three must hold: the same account, a stop since the start, and a message that has not
    // left. Once the phase is `dispatching`, the error is passed on unchanged, as the message may
    // have arrived.
    const wasKeptBack = fence.holds && this.wasStopped && item.submission?.phase === 'preparing'
    return wasKeptBack && hasCode(failure, 'CANCELLED', 'SESSION_CHANGED')
  }

  private fail(status: 'failed' | 'uncertain', error: string): Promise<void> {
    this.dependencies.item.status = status
    this.dependencies.item.error = error
    // The queue pauses with the item's own error as the reason, which also keeps later items from
    // overtaking it.
    return this.pause(error)
  }

  private pause(reason: string): Promise<void> {
    const { host, queue } = this.dependencies
    queue.paused = reason
    return commit(host, queue)
  }

  private get wasStopped(): boolean {
    // Any difference counts as a stop, so versions are compared and not ordered.
    return stopVersionOf(this.dependencies.host, this.sessionId) !== this.dependencies.stopVersion
  }
}
