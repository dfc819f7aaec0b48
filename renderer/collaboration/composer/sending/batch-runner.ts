import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../../lib/pure/waiting/serial-queue.ts'
import { recordRecentExpressions } from '../../stickers/recent-expressions.ts'
import { releasePreviews } from '../attachments/draft-attachment.ts'
import { type ComposerBatch, interruptedMessage, partsOfBatch } from './composer-batch.ts'
import type { SendUnit } from './send-unit.ts'

interface SendUnderWay {
  accepted: Promise<unknown>
  callOff: () => void
}

/** By the unit's id. One that outlasts its composer stays, for the next composer of the draft to take over. */
const sendsUnderWay = new Map<string, SendUnderWay>()

interface BatchRunnerDependencies {
  onChange: (batch: ComposerBatch | null) => void
  /** Writes the draft, with the batch as it was last reported. Shows its own failure. */
  save: () => Promise<void>
  onComplete: () => unknown
  onError: (message: string) => void
  /** For a failure that has no words. */
  failureText: () => string
}

/** Works off one batch at a time. A step that returns to another generation than it began in drops its result. */
export class BatchRunner {
  private batch: ComposerBatch | null = null
  private generation = 0
  private paused = false
  private closed = false
  private readonly runs = new SerialQueue()

  constructor(private readonly dependencies: BatchRunnerDependencies) {}

  /** Shows a batch without sending it. */
  hold(batch: ComposerBatch | null): void {
    this.batch = batch
    this.dependencies.onChange(batch)
  }

  /** The batch is stored at once, but waits for a run that was discarded: messages keep their order. */
  start(batch: ComposerBatch): void {
    const generation = ++this.generation
    this.paused = false
    this.hold({ ...batch, error: '' })
    const isStored = this.saveQuietly()
    void this.runs.run(() => this.run(batch, isStored, () => generation === this.generation))
  }

  /** Goes on with a restored batch if the send that another composer began for it can still tell what became of it. */
  resume(): void {
    const unit = this.batch?.units[this.batch.nextIndex]
    if (unit && sendsUnderWay.has(unit.unitId)) this.retry()
  }

  /** The units keep their ids and upload receipts, so nothing is sent twice. */
  retry(): void {
    if (this.batch?.error) this.start(this.batch)
  }

  /** What the service has accepted by then stays sent. */
  discard(): void {
    for (const { unitId } of this.batch?.units ?? []) sendsUnderWay.get(unitId)?.callOff()
    this.endRun()
    this.hold(null)
    void this.saveQuietly()
  }

  /** Resolves when the run has ended, after its current unit. */
  pause(): Promise<void> {
    this.paused = true
    return this.runs.idle()
  }

  /** The batch stays in the draft as it is. */
  close(): void {
    this.closed = true
    this.endRun()
  }

  private endRun(): void {
    this.generation++
    releasePreviews(partsOfBatch(this.batch))
  }

  private async run(batch: ComposerBatch, isStored: Promise<boolean>, isCurrent: () => boolean): Promise<void> {
    if (!(await isStored)) {
      if (isCurrent()) this.hold({ ...batch, error: '草稿尚未安全保存，请重试。' })
      return
    }
    try {
      await this.sendUnits(batch, isCurrent)
    } catch (error) {
      if (!isCurrent() || !this.batch) return
      this.hold({ ...this.batch, error: this.textOf(error) })
      void this.saveQuietly()
      return
    }
    if (isCurrent()) await this.complete()
  }

  private async sendUnits(batch: ComposerBatch, isCurrent: () => boolean): Promise<void> {
    let { nextIndex } = batch
    for (const unit of batch.units.slice(nextIndex)) {
      if (!isCurrent()) return
      // Whatever the pause was for may fail, and the rest must then be within the user's reach.
      if (this.paused) throw new Error(interruptedMessage)
      await this.send(batch, unit)
      // The list of recent expressions is a convenience, and the message has arrived.
      recordRecentExpressions(unit).catch(() => {})
      if (!isCurrent()) return
      this.hold({ ...batch, nextIndex: ++nextIndex, error: '' })
      await this.dependencies.save()
    }
  }

  private async send(batch: ComposerBatch, unit: SendUnit): Promise<void> {
    const { unitId } = unit
    const sending = sendsUnderWay.get(unitId) ?? this.beginSend(batch, unit)
    sendsUnderWay.set(unitId, sending)
    try {
      await sending.accepted
    } finally {
      if (!this.closed) sendsUnderWay.delete(unitId)
    }
  }

  private beginSend({ send }: ComposerBatch, unit: SendUnit): SendUnderWay {
    const calling = new AbortController()
    const accepted = send(unit, unit.unitId, this.dependencies.save, calling.signal)
    return { accepted, callOff: () => calling.abort() }
  }

  private async complete(): Promise<void> {
    releasePreviews(partsOfBatch(this.batch))
    this.hold(null)
    await this.saveQuietly()
    try {
      await this.dependencies.onComplete()
    } catch (error) {
      this.dependencies.onError(this.textOf(error))
    }
  }

  private saveQuietly(): Promise<boolean> {
    return this.dependencies.save().then(
      () => true,
      () => false,
    )
  }

  private textOf(error: unknown): string {
    return messageOf(error ?? '') || this.dependencies.failureText()
  }
}
