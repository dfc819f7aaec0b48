import type { AttachmentReference, DraftFile } from '../../../common/drafts/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { isDelivered, type ShareOutboxRecord } from '../outbox/share-record.ts'
import type { ShareCall } from '../share-call.ts'

/** One turn of the send queue with one record. */
export interface RecordRun {
  /** Changed in place, and stored by `save`. */
  record: ShareOutboxRecord
  call: ShareCall
  clock: Clock
  /** May turn true at any wait. */
  isCancelled(): boolean
  /** Throws, and stores nothing, once the account has changed. */
  save(): Promise<void>
  readStaged(reference: AttachmentReference): Promise<DraftFile>
}

/** A share goes out as a published snapshot, or message by message. */
export interface WayOfDelivery {
  deliver(run: RecordRun): Promise<void>
  /** Asks what became of the requests whose answer was lost. It sends nothing. */
  reconcile(run: RecordRun): Promise<void>
  cancel(run: RecordRun): Promise<void>
}

export function statusAtEnd({ record, isCancelled }: RecordRun): ShareOutboxRecord['status'] {
  if (isDelivered(record)) return 'completed'
  return isCancelled() ? 'cancelled' : 'paused'
}
