/*
 * Delivers one uploaded snapshot to several recipients and keeps the record able to resume.
 * `deliver` uploads what is still missing, then `serve` creates a delivery for each open recipient
 * and publishes it. Intentions are saved before the requests that carry them out, so after a lost
 * answer the next run asks the service before it publishes again. `reconcile` asks the same
 * question without publishing, and `cancel` uses it to find recipients who had already received
 * the share.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { expectedMessageCount, isServiceId, isShareTimestamp } from '../../../common/sharing/index.ts'
import { isAgentPayload, type SnapshotPayload } from '../outbox/payloads.ts'
import {
  cancelOpenTargets,
  hasExpired,
  isDelivered,
  type ShareOutboxRecord,
  type ShareTarget,
} from '../outbox/share-record.ts'
import { type ServiceRecord, sentenceOf, shareKey } from '../share-call.ts'
import { checkAttachmentPublication, checkSharePublication } from './receipts.ts'
import { type RecordRun, statusAtEnd, type WayOfDelivery } from './record-run.ts'
import { uploadAgentSnapshot } from './upload-agent-snapshot.ts'
import { uploadLibraryObjects, uploadMergedMessages } from './upload-in-steps.ts'
import { uploadLocalFiles } from './upload-local-files.ts'

/** One snapshot, and for each recipient one delivery of it that is published into the conversation. */
export function publication(payload: SnapshotPayload): WayOfDelivery {
  return { deliver: run => deliver(run, payload), reconcile, cancel }
}

async function deliver(run: RecordRun, payload: SnapshotPayload): Promise<void> {
  const { record, clock } = run
  // The stored expiry must be well formed before it is compared with the clock and later sent to
  // the service.
  if (!isShareTimestamp(record.expiresAt)) throw new DesktopError('SHARE_STORE_INVALID', '分享有效期记录无效。')
  if (hasExpired(record, clock.now())) {
    throw new DesktopError('SHARE_EXPIRED', '此次分享已经过期，未发送的目标不会继续发送。')
  }
  try {
    record.status = 'running'
    await run.save()
    if (!run.isCancelled()) await uploadSnapshot(run, payload)
    for (const target of record.targets) {
      // The cancel flag is read again for each recipient, since it can be set while an earlier one
      // is served. Targets that failed or are unknown get another try.
      if (!run.isCancelled() && target.status !== 'confirmed' && target.status !== 'cancelled') await serve(run, target)
    }
    record.status = statusAtEnd(run)
    if (record.status === 'cancelled') cancelOpenTargets(record)
    await run.save()
  } catch (error) {
    // Chiefly for a failed upload: `serve` keeps the errors of single recipients to itself. The
    // record is paused so that it doesn't stay `running`, and the caller still gets the error.
    record.status = 'paused'
    await run.save()
    throw error
  }
}

function uploadSnapshot(run: RecordRun, payload: SnapshotPayload): Promise<void> | undefined {
  const { snapshotId, filesReady } = run.record
  // For an agent payload the snapshot id alone means the upload is done. The others can have an id
  // while files are still missing, so `filesReady` decides for them.
  if (isAgentPayload(payload) ? snapshotId : filesReady) return undefined
  switch (payload.schema_version) {
    case 'vrd.agent-text-snapshot/v1':
    case 'vrd.agent-record-snapshot/v1':
      return uploadAgentSnapshot(run, payload)
    case 'vrd.local-files-snapshot/v1':
      return uploadLocalFiles(run, payload)
    case 'vrd.library-objects/v1':
      return uploadLibraryObjects(run, payload)
    case 'vrd.direct-record/v1':
      return uploadMergedMessages(run, payload)
  }
}

/** One recipient's failure doesn't keep the share from the others. */
async function serve(run: RecordRun, target: ShareTarget): Promise<void> {
  try {
    // A delivery left by an earlier run is used again, so a retry doesn't create a second one.
    if (!target.deliveryId) await createDelivery(run, target)
    // Only an earlier attempt can have been published unnoticed, so a first delivery skips the
    // question.
    const isPublished = target.publishAttempted && (await askWhetherPublished(run, target))
    if (!isPublished && !run.isCancelled()) await publish(run, target)
  } catch (error) {
    // Before a publish attempt nothing can have reached the recipient, so the target has failed.
    // If creating the delivery throws, the `unknown` set there becomes `failed` here; after an
    // attempt it stays `unknown`.
    target.status = target.publishAttempted ? 'unknown' : 'failed'
    target.error = sentenceOf(error, '投递结果未确认，继续前会先查询状态。')
  }
  await run.save()
}

async function createDelivery({ record, call, save }: RecordRun, target: ShareTarget): Promise<void> {
  target.status = 'unknown'
  await save()
  // Permission to forward or save a copy is sent only when granted. Without a recorded choice,
  // downloading is allowed except for agent payloads.
  const { delivery_id, status } = await call.post('shares', target.key, {
    snapshot_id: record.snapshotId,
    recipient_type: target.kind === 'friend' ? 'friend' : 'research_group',
    recipient_id: target.id,
    allow_copy: false,
    ...(record.allowForward && { allow_forward: true }),
    ...(record.allowSaveCopy && { allow_save_copy: true }),
    allow_download: record.allowDownload ?? !isAgentPayload(record.payload),
    expires_at: record.expiresAt,
  })
  // Checked before it is stored, because the id becomes part of the later request paths.
  if (!isServiceId('delivery', delivery_id) || status !== 'active') throw new Error('Invalid delivery')
  target.deliveryId = delivery_id
  await save()
}

async function publish({ record, call, save, isCancelled }: RecordRun, target: ShareTarget): Promise<void> {
  // Saved before the request goes out. If the answer is lost, this mark makes the next run ask
  // before it publishes.
  target.publishAttempted = true
  target.status = 'unknown'
  await save()
  // A cancel can arrive during the save. The target keeps its mark, so `reconcile` will still ask
  // about it.
  if (isCancelled()) return
  const step = record.draft.delivery ? 'publish-attachment' : 'publish'
  const receipt = await call.post(`shares/${target.deliveryId}/${step}`, target.key)
  // Here an answer of not published is a failure too, because the publish request has just been
  // made.
  if (!confirm(record, target, receipt)) throw new Error('Unconfirmed receipt')
}

async function askWhetherPublished({ record, call }: RecordRun, target: ShareTarget): Promise<boolean> {
  const question = record.draft.delivery ? 'attachment-publication' : 'publication'
  return confirm(record, target, await call.get(`shares/${target.deliveryId}/${question}`))
}

/**
 * Gives false for a valid answer that nothing is published yet, and throws when the receipt
 * doesn't fit. The target is changed only after the check has passed.
 */
function confirm({ draft }: ShareOutboxRecord, target: ShareTarget, receipt: ServiceRecord): boolean {
  const delivered = draft.delivery
    ? checkAttachmentPublication(receipt, target, expectedMessageCount(draft))
    : checkSharePublication(receipt, target)
  if (!delivered) return false
  Object.assign(target, delivered)
  target.status = 'confirmed'
  delete target.error
  return true
}

async function reconcile(run: RecordRun): Promise<void> {
  const { record } = run
  // Targets without a publish attempt can't have been delivered, so there is nothing to ask about
  // them.
  for (const target of record.targets.filter(
    ({ publishAttempted, status }) => publishAttempted && status !== 'confirmed',
  )) {
    try {
      if (await askWhetherPublished(run, target)) continue
      // The service has said it isn't published, so the doubt is over: the target may be tried
      // again, or is closed if the share was cancelled.
      target.status = record.status === 'cancelled' ? 'cancelled' : 'pending'
      delete target.error
    } catch {
      target.status = 'unknown'
      target.error = '仍未确认投递状态，请稍后刷新。'
    }
  }
  // This can replace `cancelled`: when the answers show that the share was delivered after all,
  // the record says so.
  if (isDelivered(record)) record.status = 'completed'
  await run.save()
}

async function cancel(run: RecordRun): Promise<void> {
  const { record, call } = run
  record.status = 'cancelled'
  // Closed and saved before the service is asked, so the cancel is recorded even if the questions
  // below fail.
  cancelOpenTargets(record)
  await run.save()
  // Whoever got the share before its answer was lost still has it.
  await reconcile(run)
  // A snapshot whose files never became complete is of no use to a later delivery, so it is
  // revoked. Agent payloads have no such half-finished stage here.
  const isHalfMade = !isAgentPayload(record.payload) && record.snapshotId && !record.filesReady
  if (isHalfMade) await call.post(`snapshots/${record.snapshotId}/revoke`, shareKey(record.id))
}
