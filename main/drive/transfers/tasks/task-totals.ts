/*
 * Counts a task's entries in two ways that must agree: a query over the whole table, and a step
 * that moves existing totals by one entry. A rule changed in one has to change in the other.
 */
import { failurePhases } from '../../../../common/drive/index.ts'
import type { CloudTransferEntry, TaskTotals } from './task-records.ts'

/**
 * A bare condition on `phase`, to be placed in any query over entries.
 */
export const hasFailed = `phase IN (${failurePhases.map(phase => `'${phase}'`).join(', ')})`

/**
 * SQLite's total() gives 0 where sum() would give NULL, so a task without entries has numbers to
 * add to.
 */
export const totalsQuery = `
  SELECT count(*) AS total,
    count(*) FILTER (WHERE kind = 'file') AS files,
    count(*) FILTER (WHERE kind = 'folder') AS folders,
    total(size) FILTER (WHERE phase != 'skipped') AS bytes,
    count(*) FILTER (WHERE phase = 'completed') AS done,
    total(sent) FILTER (WHERE phase != 'skipped') AS sent,
    count(*) FILTER (WHERE ${hasFailed}) AS failed,
    count(*) FILTER (WHERE phase = 'skipped') AS skipped
  FROM entries WHERE task = ?`

/** Adds one entry's share to the totals, or with -1 takes it out. It counts as the query does. */
export function tally(totals: TaskTotals, { kind, phase, size, sent }: CloudTransferEntry, sign: 1 | -1): void {
  totals.total += sign
  if (kind === 'file') totals.files += sign
  if (kind === 'folder') totals.folders += sign
  if (phase === 'completed') totals.done += sign
  if (failurePhases.some(failure => failure === phase)) totals.failed += sign
  // Skipped entries still count as files or folders, but not towards bytes.
  if (phase === 'skipped') totals.skipped += sign
  else {
    totals.bytes += sign * size
    totals.sent += sign * sent
  }
}
