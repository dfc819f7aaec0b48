import { DesktopError, invalidInput, standardError } from '../../../common/errors/index.ts'
import type {
  HitlAction,
  HitlActionResult,
  HitlAnsweredReply,
  HitlPolicy,
  HitlQuestionRecord,
  HitlReply,
} from '../../../common/questions/index.ts'
import { isHitlSettled, recommendedHitlLabels } from '../../../common/questions/index.ts'
import type { DynamicToolResult } from '../../../common/runtime/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { toolResult } from '../tools/tool-result.ts'
import { answeredReply, endedReply } from './hitl-reply.ts'
import { isSent, makeManual, moveTo, withdrawSubmission } from './record-changes.ts'
import { resultWhileSent, validateTermination } from './screen-action.ts'
import { isDraftOf, validateHitlAnswers } from './validate-questions.ts'

const heartbeatLimitMs = 10_000
const echoLimitMs = 10_000
/** Lets a keystroke made in the last moment arrive before the default leaves. */
const graceMs = 250
const uncertainText = '答复发送结果待核对，不会自动重发。'

type AnswerSource = HitlAnsweredReply['resolutionSource']

/** The runtime's call that waits for the answer. */
export interface PendingCall {
  /** Throws when the connection, thread or turn has changed. */
  reply(result: DynamicToolResult): void
  /** Fails once the call can no longer be answered. */
  check(): Promise<void>
}

export interface HitlLeaseDependencies {
  record: HitlQuestionRecord
  call: PendingCall
  clock: Clock
  policy(): Promise<HitlPolicy>
  save(): Promise<void>
  /** Saves after a failure, and never fails itself. */
  trySave(): Promise<void>
}

export function disconnected(): DesktopError {
  return new DesktopError('HITL_DISCONNECTED', '答复连接已中断，请核对会话记录。')
}

/**
 * The right to answer one pending call, once. The broker runs its asynchronous methods one at a time.
 * Intervals are measured on the monotonic clock, so that setting the system time neither fires nor delays a default.
 */
export class HitlLease {
  readonly record: HitlQuestionRecord
  private heartbeatAt = performance.now()
  private readonly expiresAt: number
  private sentAt: number | undefined
  private isTouched = false
  private isDropped = false

  constructor(private readonly dependencies: HitlLeaseDependencies) {
    this.record = dependencies.record
    this.expiresAt = this.heartbeatAt + this.record.timeoutSeconds * 1000
  }

  heartbeat(): void {
    this.heartbeatAt = performance.now()
  }

  /** No automatic answer may follow. */
  touch(): void {
    this.isTouched = true
  }

  /** An answer that was still being saved has certainly not left, and now never will. */
  drop(): void {
    this.isDropped = true
    if (this.record.status === 'submitting' && this.sentAt === undefined) withdrawSubmission(this.record)
  }

  async apply(action: HitlAction): Promise<HitlActionResult | undefined> {
    const { record } = this
    await this.dependencies.call.check()
    if (this.isDropped) throw disconnected()
    if (isSent(record) || isHitlSettled(record)) return resultWhileSent(record, action)
    if (action.operation === 'terminate') return this.terminate(validateTermination(record, action))

    this.heartbeat()
    if (action.operation === 'present' || action.operation === 'heartbeat') return undefined
    makeManual(record)
    if (action.operation !== 'interact') {
      if (!isDraftOf(record.input, action.answers)) throw invalidInput('答复格式无效。')
      record.answers = [...action.answers]
    }
    await this.dependencies.save()
    if (action.operation === 'submit') await this.submit('user', action.submissionId)
    return undefined
  }

  async submit(source: AnswerSource, submissionId = newId()): Promise<void> {
    const { record, dependencies } = this
    if (!(await this.maySubmit(source))) return
    const answers = validateHitlAnswers(
      record.input,
      source === 'user' ? record.answers : recommendedHitlLabels(record.input),
    )
    moveTo(record, 'submitting', { answers, resolutionSource: source, submissionId })
    try {
      await dependencies.save()
      if (!(await this.maySubmit(source))) return
      this.send(answeredReply(record, { submissionId, resolutionSource: source, answeredAt: dependencies.clock.now() }))
    } catch (error) {
      if (this.sentAt !== undefined) moveTo(record, 'uncertain', { error: uncertainText })
      else if (!this.isDropped) withdrawSubmission(record, '答复未能保存，请重试。')
      await dependencies.trySave()
      throw error
    }
  }

  async tick(): Promise<void> {
    const { record, sentAt } = this
    if (record.status === 'submitting' && sentAt !== undefined && performance.now() - sentAt > echoLimitMs) {
      moveTo(record, 'uncertain', { error: uncertainText })
      await this.dependencies.trySave()
    } else if (record.status === 'waiting_timed') {
      await this.runDefault().catch(() => this.giveUpDefault())
    }
  }

  private async runDefault(): Promise<void> {
    await this.dependencies.call.check()
    const { hitlWaitMode } = await this.dependencies.policy()
    if (this.isDropped) return
    const now = performance.now()
    if (this.isTouched || hitlWaitMode === 'manual' || now - this.heartbeatAt > heartbeatLimitMs) {
      makeManual(this.record)
      await this.dependencies.save()
    } else if (now >= this.expiresAt + graceMs) {
      await this.submit('timeout_recommended')
    }
  }

  private async giveUpDefault(): Promise<void> {
    if (this.record.status !== 'waiting_timed') return
    makeManual(this.record, '连接或设置不可用，等待手动答复。')
    await this.dependencies.trySave()
  }

  /** An automatic answer that has lost its right hands the question to the user. */
  private async maySubmit(source: AnswerSource): Promise<boolean> {
    const { call, policy, save } = this.dependencies
    await call.check()
    const planHasEnded = source === 'plan_default' && !(await policy()).planAutoDefaults
    if (this.isDropped) return false
    if (source === 'user' || !(this.isTouched || planHasEnded)) return true
    withdrawSubmission(this.record)
    await save()
    return false
  }

  private async terminate(submissionId: string): Promise<HitlActionResult> {
    const { record, dependencies } = this
    moveTo(record, 'submitting', { interacted: true, resolutionSource: 'user_cancelled', submissionId })
    try {
      await dependencies.save()
      await dependencies.call.check()
      if (this.isDropped) throw standardError('HITL_STALE')
      this.send(endedReply(record.key, submissionId, dependencies.clock.now()))
    } catch (error) {
      if (this.sentAt !== undefined) moveTo(record, 'uncertain', { error: '结束提问的结果正在核对，不会重复发送。' })
      // Opened again without a lease, it could be neither answered nor ended, and would keep every later question out.
      else if (!this.isDropped) withdrawSubmission(record)
      await dependencies.trySave()
      throw error
    }
    return { code: 'HITL_SUBMISSION_PENDING', revision: record.revision }
  }

  private send(reply: HitlReply): void {
    this.sentAt = performance.now()
    this.dependencies.call.reply(toolResult(reply.resolutionSource !== 'user_cancelled', reply))
  }
}
