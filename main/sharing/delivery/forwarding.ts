/*
 * Forwards messages to several recipients through batches held by the service, and keeps the
 * stored record in step with them. `forEachOpenTarget` takes the recipients one after another and
 * gives each a `TargetBatch`, which creates, reads, advances or cancels its batch. The answers go
 * through `apply`, which checks them against what is known and saves the target before the next
 * step relies on it.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { ForwardPayload } from '../outbox/payloads.ts'
import { hasExpired, type ShareTarget } from '../outbox/share-record.ts'
import { type ServiceRecord, sentenceOf } from '../share-call.ts'
import { conversationPath } from '../sources/direct-forward-sources.ts'
import { checkForwardBatch, type ForwardBatch } from './receipts.ts'
import { type RecordRun, statusAtEnd, type WayOfDelivery } from './record-run.ts'

/** For each recipient one batch, in which the service copies one message a step. */
export function forwarding(payload: ForwardPayload): WayOfDelivery {
  async function runBatches(run: RecordRun): Promise<void> {
    // Delivering and cancelling share this run, so the flag decides which status is shown while
    // the batches are worked through.
    run.record.status = run.isCancelled() ? 'cancelled' : 'running'
    await run.save()
    await forEachOpenTarget(run, payload, batch => batch.advance())
  }
  return {
    async deliver(run) {
      // Only delivery is refused after expiry. An expired share can still be cancelled or asked
      // about.
      if (hasExpired(run.record, run.clock.now())) throw new DesktopError('SHARE_EXPIRED', '此次转发已过期。')
      await runBatches(run)
    },
    // The share was flagged before the cancel took its turn, and a flagged run ends its batches.
    cancel: runBatches,
    // Reconciling only reads the batches, so it sends no further message.
    reconcile: run => forEachOpenTarget(run, payload, batch => batch.read()),
  }
}

async function forEachOpenTarget(
  run: RecordRun,
  payload: ForwardPayload,
  work: (batch: TargetBatch) => Promise<unknown>,
): Promise<void> {
  // Confirmed recipients are left out, so a repeated run doesn't touch what has arrived.
  for (const target of run.record.targets.filter(({ status }) => status !== 'confirmed')) {
    try {
      await work(new TargetBatch(run, payload, target))
    } catch (error) {
      // The request may have taken effect although its answer failed, so the target isn't called
      // failed. The loop goes on with the next recipient.
      target.status = 'unknown'
      target.error = sentenceOf(error, '转发进度未确认，继续前会先查询已发送消息。')
      await run.save()
    }
  }
  run.record.status = statusAtEnd(run)
  await run.save()
}

class TargetBatch {
  constructor(
    private readonly run: RecordRun,
    private readonly payload: ForwardPayload,
    private readonly target: ShareTarget,
  ) {}

  /** Nothing for a target that has no batch yet. */
  async read(): Promise<ForwardBatch | undefined> {
    const { run, target } = this
    if (target.batchId) return this.apply(await run.call.get(this.path))
    // No batch is known for this target, so a cancelled run can close it without asking the
    // service.
    if (run.isCancelled()) {
      target.status = 'cancelled'
      delete target.error
    }
    return undefined
  }

  async advance(): Promise<void> {
    const { run, target } = this
    if (!target.batchId && !run.isCancelled()) await this.create()
    // The batch is read afresh even when it was stored by an earlier run, so stepping starts from
    // the service's position and not from an old one.
    let batch = await this.read()
    while (batch?.status === 'pending') {
      // Looked at before each step, so a cancel stops the batch between two messages. The answer
      // to the cancel is applied as well, because it tells which messages had already gone out.
      if (run.isCancelled()) return void (await this.apply(await run.call.post(`${this.path}/cancel`, target.key)))
      batch = await this.step(batch)
    }
  }

  /**
   * Usable only once `batchId` is set, which `apply` does with the answer to `create`.
   */
  private get path(): string {
    return `direct-forward-batches/${this.target.batchId}`
  }

  private async create(): Promise<void> {
    const { run, target } = this
    const { thread_id, message_ids, revision, note } = this.payload
    // Saved before the request, so that if the program ends before the answer arrives, the record
    // says the outcome is unknown.
    await this.markUnknown()
    const body = { message_ids, revision, note, target_kind: target.kind, target_id: target.id }
    await this.apply(await run.call.post(`${conversationPath(thread_id)}/forward-batches`, target.key, body))
  }

  private async step(before: ForwardBatch): Promise<ForwardBatch> {
    const { run, target } = this
    await this.markUnknown()
    // The cancel may have come while the record was being saved. The unchanged batch is still
    // pending, so the loop in `advance` runs once more and sends the cancel.
    if (run.isCancelled()) return before
    const after = await this.apply(
      await run.call.post(`${this.path}/next`, target.key, { expected_index: before.next }),
    )
    // Without this, a service that repeats its position would keep the loop running forever. After
    // a step from 2, a pending answer must stand at 3 or more; a completed one ends the loop
    // anyway.
    if (after.status === 'pending' && after.next <= before.next) throw new Error('Forwarding made no progress')
    return after
  }

  private markUnknown(): Promise<void> {
    this.target.status = 'unknown'
    return this.run.save()
  }

  private async apply(answer: ServiceRecord): Promise<ForwardBatch> {
    const { run, payload, target } = this
    // A note is sent as a message of its own: three messages with a note make an expected total of
    // 4.
    const batch = checkForwardBatch(answer, target, payload.message_ids.length + (payload.note ? 1 : 0))
    target.batchId = batch.batchId
    // Kept even for a pending batch, since the next answer must begin with these same ids.
    target.messageIds = batch.messageIds
    target.status = batch.status === 'completed' ? 'confirmed' : batch.status
    if (batch.status === 'completed') target.confirmedAt = batch.confirmedAt
    delete target.error
    await run.save()
    return batch
  }
}
