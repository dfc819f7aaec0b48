import { join } from 'node:path'
import * as v from 'valibot'
import { isTerminalJobState, type SandboxJob } from '../../../common/components/index.ts'
import type { Fence } from '../../../common/fence.ts'
import { readFileBounded, TooLargeError } from '../../../lib/files/read-bounded.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { ListedJob } from './service-records.ts'
import { contractFailure, ledgerMarker, listOf, parse, sandboxId } from './values.ts'

/** With the longest ids, these and the hundred unfinished records still fit into the file. */
const finishedRecordsKept = 1000
const limitBytes = MiB

/** One submission from this desktop. It is unconfirmed while it has no `jobId`. */
export interface SandboxLedgerRecord {
  marker: string
  projectId: string
  appId: string
  jobId?: string
  /** A cancel is still to be requested. */
  cancel: boolean
  cancelExplicit?: boolean
  status?: string
}

const flag = v.fallback(v.boolean(), false)
const storedRecord = v.object({
  marker: ledgerMarker,
  projectId: sandboxId,
  appId: sandboxId,
  jobId: v.optional(sandboxId),
  status: lenient(v.string()),
  cancel: flag,
  cancelExplicit: flag,
})

export const newMarker = () => `vrd-${newId()}`

export const markedName = (name: string, marker: string) => `${name} [${marker}]`

/** Two jobs with one marker confirm nothing. */
export function findByMarker<Job extends ListedJob>(jobs: Job[], marker: string): Job | undefined {
  const marked = jobs.filter(({ name }) => name.endsWith(markedName('', marker)))
  return marked.length === 1 ? marked[0] : undefined
}

/** A record, after its project's jobs were listed. */
export function afterListing(record: SandboxLedgerRecord, jobs: ListedJob[]): SandboxLedgerRecord {
  const ofApp = () => jobs.filter(({ appId }) => appId === record.appId)
  const job = record.jobId ? jobs.find(({ id }) => id === record.jobId) : findByMarker(ofApp(), record.marker)
  if (!job) return record
  return { ...record, jobId: job.id, status: job.status, cancel: record.cancel && !isTerminalJobState(job.status) }
}

interface LedgerPlace {
  folder: string
  accountKey: string
  sealer: Sealer
  /** Holds while that account is the current one. */
  fence: Fence
}

/** One account's submissions. `records` is always what the file holds, so a failed write changes nothing. */
export class Ledger {
  private constructor(
    readonly place: LedgerPlace,
    private stored: readonly SandboxLedgerRecord[],
  ) {}

  /** Throws for a file that can't be read: an empty ledger in its place would allow a second charge. */
  static async open(place: LedgerPlace): Promise<Ledger> {
    const bytes = await unlessMissing(readFileBounded(pathOf(place), limitBytes)).catch(error => {
      throw error instanceof TooLargeError ? contractFailure() : error
    })
    const records = bytes ? parse(listOf(storedRecord), parseJson(await place.sealer.decrypt(bytes))) : []
    const ledger = new Ledger(place, [])
    await ledger.write(records.map(record => ({ ...record, cancel: record.cancel && record.cancelExplicit })))
    return ledger
  }

  get records(): readonly SandboxLedgerRecord[] {
    return this.stored
  }

  /** Writes only when `change` has changed something. */
  async update(change: (record: SandboxLedgerRecord) => SandboxLedgerRecord): Promise<void> {
    const changed = this.stored.map(change)
    if (JSON.stringify(changed) !== JSON.stringify(this.stored)) await this.write(changed)
  }

  async write(records: readonly SandboxLedgerRecord[]): Promise<void> {
    const { sealer, fence } = this.place
    const finished = records.filter(({ jobId, status }) => jobId && isTerminalJobState(status))
    const oldest = new Set(finished.slice(0, -finishedRecordsKept))
    const kept = records.filter(record => !oldest.has(record))
    fence.check()
    await writeAtomic(pathOf(this.place), await fence.after(sealer.encrypt(JSON.stringify(kept))))
    this.stored = kept
  }

  withOwnership(job: ListedJob): SandboxJob {
    const record = this.stored.find(({ jobId }) => jobId === job.id)
    return {
      ...job,
      owned: record !== undefined,
      cancelPending: record?.cancel === true && !isTerminalJobState(job.status),
    }
  }
}

function pathOf({ folder, accountKey }: LedgerPlace): string {
  return join(folder, `${accountKey}.encrypted`)
}
