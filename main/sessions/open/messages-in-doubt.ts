import type { FinalStatus, UserMessageRecord } from '../../../common/conversation/index.ts'
import { type ComposerQueue, isQueueItemLocked } from '../../../common/workbench/index.ts'

/** For steers that no turn will take up any more. Returns whether there were any. */
export function abandonSteers(records: Record<string, UserMessageRecord>, end?: FinalStatus): boolean {
  const steers = Object.values(records).flatMap(({ pendingSteer }) => pendingSteer ?? [])
  const waiting = steers.filter(({ status }) => status === 'sending' || status === 'accepted')
  for (const steer of waiting) steer.status = end === 'interrupted' ? 'interrupted' : 'uncertain'
  return waiting.length > 0
}

/**
 * For a session whose whole history has just been read: a message that wasn't in it never arrived. In doubt for good, it
 * would keep the session's model and its browser. One that is still in the queue is left to the recovery.
 */
export function giveUpLostMessages(records: Record<string, UserMessageRecord>, { items }: ComposerQueue): void {
  const inDoubt = new Set(items.filter(isQueueItemLocked).map(({ document }) => document.id))
  for (const [id, record] of Object.entries(records)) {
    if (!inDoubt.has(id)) settleMessage(record, 'rejected')
  }
}

/** Returns whether there was anything to settle. */
export function settleMessage(record: UserMessageRecord, outcome: 'accepted' | 'rejected'): boolean {
  const { pendingSteer, internalControl } = record
  const isControlInDoubt = internalControl?.status === 'uncertain'
  if (isControlInDoubt) internalControl.status = outcome
  delete record.pendingSteer
  return pendingSteer !== undefined || isControlInDoubt
}
