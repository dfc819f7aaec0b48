import { isSettled, type ShareJobSummary } from '../../../common/sharing/index.ts'
import { summaryOf } from './share-record.ts'

/** One row for each share, the newest first. What is stored as under way, and isn't, was stopped with the process. */
export function listJobs(
  records: readonly ShareJobSummary[],
  queued: readonly ShareJobSummary[],
  isLive: (id: string) => boolean,
): ShareJobSummary[] {
  const rows = new Map(records.map(record => [record.id, summaryOf(record)]))
  for (const job of queued) {
    const row = rows.get(job.id)
    if (!row) rows.set(job.id, summaryOf(job))
    else if (job.status === 'paused' && !isSettled(row)) explainPause(row, job.targets[0]?.error)
  }
  return [...rows.values()].reverse().map(row => {
    if (isLive(row.id)) return { ...row, status: 'running' }
    return isSettled(row) ? row : { ...row, status: 'paused' }
  })
}

/** A run that fails before it reaches the recipients leaves its reason with the job alone. */
function explainPause({ targets }: ShareJobSummary, error: string | undefined): void {
  for (const target of targets) {
    if (error && target.status !== 'confirmed') target.error ??= error
  }
}
