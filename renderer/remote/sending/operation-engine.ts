import type { RemoteComposer, RemoteItem } from '../../../common/remote/index.ts'
import { failureText, messageOf } from '../../../lib/pure/text/message-of.ts'
import { LatestRun, onWindowEvent, pause, refusalCode, refusalStatus, Store } from '../../base/index.ts'
import {
  CloudComputerClient,
  type CloudReceipt,
  cloudErrorText,
  cloudTargetKey,
  isCloudOperationNotFound,
  isFinalRefusal,
  isRefusal,
} from '../client/index.ts'
import type { CloudDraftsStore } from '../drafts/cloud-drafts-store.ts'
import { type CloudDraft, withMessageBack, withoutMessage } from '../drafts/draft-rules.ts'
import {
  type CloudPendingOperation,
  clearCloudPendingOperation,
  isTaskSubmissionPath,
  postCloudOperation,
  readCloudPendingOperation,
  writeCloudPendingOperation,
} from '../operations/pending-operation.ts'
import { type Echo, echoOf, hasArrived, isLongAccepted } from './echoes.ts'
import { messageCarriedBy, pendingOperationTarget } from './operation-forms.ts'
import { mayBePosted, type Progress, readProgress, rejectionText } from './read-progress.ts'

export interface EngineState {
  /** See the README beside this file. Only `idle` takes a new operation. */
  phase: 'loading' | 'idle' | 'storing' | 'following' | 'uncertain'
  operation?: CloudPendingOperation
  echoes: Echo[]
  error: string
}

interface EngineDependencies {
  revision: number
  drafts: CloudDraftsStore
  /** Without a view, a failure stays stored: only a view can tell the user, and give the message back. */
  onApplied?: (operation: CloudPendingOperation, receipt: CloudReceipt) => void
}

const passMs = 1200
/** Until then the post may simply not have arrived yet. */
const unknownForMs = 4000
const settled = { phase: 'idle', operation: undefined, error: '' } as const

/** Carries one operation at a time to a cloud computer: stored, posted, and followed until its receipt. */
export class OperationEngine extends Store<EngineState> {
  private readonly checks = new LatestRun(this.signal)
  private posting?: CloudPendingOperation

  constructor(private readonly dependencies: EngineDependencies) {
    super({ phase: 'loading', echoes: [], error: '' })
  }

  protected override onStart(): void {
    void this.pickUp()
    this.endWithView(
      onWindowEvent('vrd:cloud-pending-changed', ({ revision, operationId }) => {
        const isNews = operationId !== this.state.operation?.body.operation_id
        if (revision === this.dependencies.revision && isNews) void this.pickUp()
      }),
      () => {
        const { operation } = this.state
        // Not one that was sent long ago, and that this view has only picked up.
        if (operation && this.hasSubmission && mayBePosted(operation, 0)) this.postUnwatched(operation)
      },
    )
  }

  /** Returns false when it wasn't taken on. Then the composer is as it was. */
  async carryOut(operation: CloudPendingOperation): Promise<boolean> {
    if (this.state.phase !== 'idle') return false
    this.set({ phase: 'storing', operation })
    const composed = this.dependencies.drafts.of(cloudTargetKey(pendingOperationTarget(operation))).text
    try {
      await writeCloudPendingOperation(this.dependencies.revision, operation)
    } catch (failure) {
      if (this.isCurrent(operation)) this.set({ ...settled, error: failureText(failure, '消息尚未保存，请重试。') })
      return false
    }
    if (this.ended) {
      this.postUnwatched(operation)
      return false
    }
    this.follow(operation, composed)
    // A task submission is posted by its check, and only while the service says that it doesn't know it.
    if (!isTaskSubmissionPath(operation)) await this.post(operation)
    return true
  }

  /** The service may hold a message until the running turn has ended. */
  get hasSubmission(): boolean {
    const { phase, operation } = this.state
    return phase === 'following' && operation !== undefined && isTaskSubmissionPath(operation)
  }

  /** Goes past a submission, which needn't be stored for: a second stop finds that turn ended, and is refused. */
  async stopTurn(operation: CloudPendingOperation): Promise<void> {
    if (!this.hasSubmission) return void (await this.carryOut(operation))
    await postCloudOperation(this.dependencies.revision, operation).catch(failure =>
      this.set({ error: cloudErrorText(failure) }),
    )
  }

  retry(): void {
    const { phase, operation } = this.state
    if (phase !== 'following' || !operation) return
    if (isTaskSubmissionPath(operation)) void this.check(operation)
    else void this.post(operation)
  }

  /** The user has looked at the session, and takes it from here. */
  async confirmUncertain(): Promise<void> {
    const { phase, operation } = this.state
    if (phase !== 'uncertain' || !operation) return
    try {
      await this.forget(operation)
      if (this.isCurrent(operation)) this.set(settled)
    } catch (failure) {
      this.set({ error: messageOf(failure) })
    }
  }

  showError(error: string): void {
    this.set({ error })
  }

  dropEchoesIn(items: readonly RemoteItem[], queue?: RemoteComposer): void {
    this.dropEchoes(echo => hasArrived(echo, items, queue))
  }

  /** Once the newest page of that session, which has older ones, has been looked through for them. */
  dropEchoesAbove(targetKey: string): void {
    this.dropEchoes(echo => echo.targetKey === targetKey && isLongAccepted(echo))
  }

  private dropEchoes(isDone: (echo: Echo) => boolean): void {
    const { echoes } = this.state
    const waiting = echoes.filter(echo => !isDone(echo))
    if (waiting.length < echoes.length) this.set({ echoes: waiting })
  }

  private async pickUp(): Promise<void> {
    const { revision, drafts } = this.dependencies
    try {
      // A draft may have been saved with the message still in it, and has to be there to be rid of it.
      const [stored] = await Promise.all([readCloudPendingOperation(revision), drafts.restore()])
      const isNews = stored?.body.operation_id !== this.state.operation?.body.operation_id
      if (stored && isNews && !this.ended) this.follow(stored)
    } catch (failure) {
      this.set({ error: messageOf(failure) })
    }
    if (this.state.phase === 'loading') this.set({ phase: 'idle' })
  }

  private follow(operation: CloudPendingOperation, composed?: string): void {
    const message = messageCarriedBy(operation)
    if (message) {
      const echo = echoOf(operation, message)
      const kept = this.state.echoes.filter(
        ({ phase, targetKey }) => phase !== 'failed' || targetKey !== echo.targetKey,
      )
      this.changeDraft(operation, draft => withoutMessage(draft, message, composed))
      this.set({ echoes: [...kept, echo] })
    }
    this.set({ phase: 'following', operation, error: '' })
    void this.check(operation)
  }

  private async post(operation: CloudPendingOperation): Promise<void> {
    if (this.posting === operation) return
    this.posting = operation
    try {
      await postCloudOperation(this.dependencies.revision, operation)
    } catch (failure) {
      if (!this.isCurrent(operation)) return
      const error = cloudErrorText(failure)
      this.set({ error })
      // If tidying up fails, the operation stays with its error and can be tried again.
      if (endsOperation(operation, failure)) await this.fail(operation, error, refusalCode(failure)).catch(() => {})
    } finally {
      if (this.posting === operation) this.posting = undefined
    }
  }

  /** The user has sent it and gone elsewhere, perhaps for hours. The next view finds out what came of it. */
  private postUnwatched(operation: CloudPendingOperation): void {
    postCloudOperation(this.dependencies.revision, operation).catch(() => {})
  }

  private check(operation: CloudPendingOperation): Promise<void> {
    const since = Date.now()
    const begunAt = performance.now()
    const isOpen = () => this.isCurrent(operation) && this.state.phase === 'following'
    const poll = async (signal: AbortSignal) => {
      while (isOpen()) {
        await this.pass(operation, since, signal).catch(async failure => {
          const isGivenUp = isCloudOperationNotFound(failure) && (await this.wasClearedElsewhere(operation))
          if (signal.aborted || !isOpen()) return
          if (isGivenUp) this.set(settled)
          else this.showPassFailure(failure, begunAt)
        })
        if (isOpen()) await pause(passMs, signal)
      }
    }
    return this.checks.run(poll, () => {})
  }

  private async pass(operation: CloudPendingOperation, since: number, signal: AbortSignal): Promise<void> {
    const progress = await readProgress(new CloudComputerClient(this.dependencies.revision, signal), operation, since)
    if (signal.aborted || !this.isCurrent(operation)) return
    await (progress ? this.take(operation, progress) : this.post(operation))
  }

  private async take(operation: CloudPendingOperation, progress: Progress): Promise<void> {
    const { receipt, submission } = progress
    if (submission) {
      this.changeEcho(operation, { taskStatus: submission.status, clientMessageId: submission.client_message_id })
    }
    if (receipt.status === 'applied') return this.succeed(operation, receipt)
    if (receipt.status === 'rejected') return this.fail(operation, rejectionText(progress), receipt.result.code)
    if (receipt.status !== 'uncertain') return this.set({ error: '' })
    this.changeEcho(operation, { phase: 'uncertain' })
    this.set({ phase: 'uncertain', error: '执行结果待确认，请先查看原会话记录，避免重复发送。' })
  }

  /** The dialog for a new project clears its own operation when that is refused. A post from here may be doing the same. */
  private async wasClearedElsewhere(operation: CloudPendingOperation): Promise<boolean> {
    if (this.posting === operation) return false
    const stored = await readCloudPendingOperation(this.dependencies.revision).catch(() => operation)
    return stored?.body.operation_id !== operation.body.operation_id
  }

  private showPassFailure(failure: unknown, begunAt: number): void {
    if (!isCloudOperationNotFound(failure)) this.set({ error: '正在确认原操作结果，可以重试原操作。' })
    else if (performance.now() - begunAt >= unknownForMs) this.set({ error: '暂未收到操作回执，可以重试原操作。' })
  }

  private async succeed(operation: CloudPendingOperation, receipt: CloudReceipt): Promise<void> {
    const target = pendingOperationTarget(operation)
    const from = cloudTargetKey(target)
    const to = cloudTargetKey({ ...target, sessionId: receipt.result.session_id ?? target.sessionId })
    await this.forget(operation)
    if (!this.isCurrent(operation)) return
    // In one step with the view's own move, so that no key goes to a session that is no more.
    if (from !== to && messageCarriedBy(operation)) this.dependencies.drafts.move(from, to)
    this.changeEcho(operation, { phase: 'accepted', targetKey: to })
    const isQueued = ({ operationId }: Echo) =>
      operationId === operation.body.operation_id && operation.body.kind === 'queue.enqueue'
    this.set({ ...settled, echoes: this.state.echoes.filter(echo => !isQueued(echo)) })
    this.dependencies.onApplied?.(operation, receipt)
  }

  private async fail(operation: CloudPendingOperation, error: string, code?: string): Promise<void> {
    if (!this.dependencies.onApplied) return this.set(settled)
    const message = messageCarriedBy(operation)
    if (message) this.changeDraft(operation, draft => withMessageBack(draft, message))
    if (code === 'CLOUD_ATTACHMENT_EXPIRED') this.changeDraft(operation, withExpiredFiles)
    await this.forget(operation)
    if (!this.isCurrent(operation)) return
    this.changeEcho(operation, { phase: 'failed' })
    this.set({ ...settled, error })
  }

  /** The drafts go first: a window that closes in between must not lose both the operation and its text. */
  private async forget(operation: CloudPendingOperation): Promise<void> {
    const { revision, drafts } = this.dependencies
    if (messageCarriedBy(operation)) await drafts.flush()
    await clearCloudPendingOperation(revision, operation.body.operation_id)
  }

  private isCurrent(operation: CloudPendingOperation): boolean {
    return !this.ended && this.state.operation === operation
  }

  private changeDraft(operation: CloudPendingOperation, apply: (draft: CloudDraft) => CloudDraft): void {
    this.dependencies.drafts.change(cloudTargetKey(pendingOperationTarget(operation)), apply)
  }

  private changeEcho({ body }: CloudPendingOperation, patch: Partial<Echo>): void {
    const patched = (echo: Echo) => (echo.operationId === body.operation_id ? { ...echo, ...patch } : echo)
    this.set({ echoes: this.state.echoes.map(patched) })
  }
}

/** A task submission outlasts a lapsed sign-in and a service that is too busy, since it is posted again by itself. */
function endsOperation(operation: CloudPendingOperation, failure: unknown): boolean {
  return isTaskSubmissionPath(operation)
    ? isFinalRefusal(failure) && refusalStatus(failure) !== 401
    : isRefusal(failure)
}

function withExpiredFiles(draft: CloudDraft): CloudDraft {
  return { ...draft, files: draft.files.map(file => ({ ...file, error: '附件已过期，请移除后重新添加' })) }
}
