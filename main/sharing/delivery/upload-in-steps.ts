// These two snapshots are made of what the service holds already, so it copies them itself, one item a step.

import { isServiceId } from '../../../common/sharing/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import type { LibraryPayload, MergedPayload } from '../outbox/payloads.ts'
import { type ServiceRecord, shareKey } from '../share-call.ts'
import type { RecordRun } from './record-run.ts'

interface Preparation {
  snapshotId: string
  isActive: boolean
  total: number
  next: number
}

/**
 * Up to 100 items at one item a step take 100 steps, and one more lets a full count turn from
 * preparing to active.
 */
const maxSteps = 101

export function uploadMergedMessages(run: RecordRun, payload: MergedPayload): Promise<void> {
  const { thread_id, message_ids, revision, title, note } = payload
  return prepare(run, 'direct-record', `direct-conversations/${thread_id}/snapshot`, {
    message_ids,
    revision,
    title,
    note,
  })
}

export function uploadLibraryObjects(run: RecordRun, payload: LibraryPayload): Promise<void> {
  const { objects, entry_ids, revision, title, note } = payload
  return prepare(run, 'library-objects', 'snapshots/library-objects', { objects, entry_ids, revision, title, note })
}

/**
 * A record that already has a snapshot id asks for its state; otherwise the snapshot is created.
 * Either way the loop goes on from the index that the service reports.
 */
async function prepare(run: RecordRun, kind: string, creationPath: string, body: object): Promise<void> {
  const { record, call } = run
  const key = shareKey(record.id)
  const known = record.snapshotId
  const first = known ? await call.get(`snapshots/${known}/${kind}`) : await call.post(creationPath, key, body)
  let state = checkRecordPreparation(first, known, 0)
  record.snapshotId = state.snapshotId
  // Saved before the first step, so that a turn which ends midway resumes this snapshot and
  // creates no second one.
  await run.save()
  for (let step = 0; step < maxSteps && !state.isActive && !run.isCancelled(); step++) {
    const { snapshotId, total, next } = state
    const answer = await call.post(`snapshots/${snapshotId}/${kind}/next`, key, { expected_index: next })
    // Each step must move on: from 3 of 5 the reply has to say at least 4. At 5 of 5 it may stay
    // at 5.
    state = checkRecordPreparation(answer, snapshotId, Math.min(next + 1, total))
    if (state.total !== total) throw new Error('Record preparation changed')
  }
  // A cancelled run leaves quietly, with `filesReady` unset even if the snapshot has just become
  // active.
  if (run.isCancelled()) return
  if (!state.isActive) throw new Error('Incomplete record')
  record.filesReady = true
  await run.save()
}

function checkRecordPreparation(answer: ServiceRecord, knownId: string | undefined, leastNext: number): Preparation {
  const { snapshot_id: snapshotId, status, total, next_index: next } = answer
  // Without a known id the new one is compared with itself and passes. Active counts only when
  // `next` equals `total`, but preparing is valid at a full count too.
  if (
    !isServiceId('snapshot', snapshotId) ||
    snapshotId !== (knownId ?? snapshotId) ||
    !isIntegerBetween(total, 0, 100) ||
    !isIntegerBetween(next, leastNext, total) ||
    (status !== 'preparing' && (status !== 'active' || next !== total))
  ) {
    throw new Error('Invalid record preparation')
  }
  return { snapshotId, isActive: status === 'active', total, next }
}
