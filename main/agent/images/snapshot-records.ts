/*
 * Reads, writes and numbers the JSON records of saved pictures, one in each item's folder.
 * Numbering goes through a thread's records by capture time, counts each picture name separately,
 * and writes back those that lack a number. Since it reads the whole thread before it writes,
 * callers must keep other writers of that thread away meanwhile.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

const recordFile = 'record.json'
const recordLimitBytes = 32 * KiB

const recordSchema = v.object({
  version: v.literal(1),
  state: v.picklist(['pending', 'saved', 'failed']),
  path: v.string(),
  name: v.string(),
  // Early records have neither of these.
  capturedAt: lenient(v.pipe(v.number(), v.finite())),
  imageVersion: lenient(integerFrom(1)),
})

export type ImageSnapshotRecord = v.InferOutput<typeof recordSchema>

/** Nothing when the item's folder holds no record, or none that makes sense. */
export async function findSnapshotRecord(folder: string): Promise<ImageSnapshotRecord | undefined> {
  const bytes = await unlessMissing(readFileBounded(join(folder, recordFile), recordLimitBytes))
  // A missing file leaves undefined here, which the schema rejects like any other value of the
  // wrong shape.
  const parsed = v.safeParse(recordSchema, bytes && parseJson(bytes.toString()))
  return parsed.success ? parsed.output : undefined
}

export function writeSnapshotRecord(folder: string, record: ImageSnapshotRecord): Promise<void> {
  return writeAtomic(join(folder, recordFile), JSON.stringify(record))
}

/** Numbers the records that have no number yet, in the order of capture. Returns the highest number of each name. */
export async function numberSnapshots(threadFolder: string): Promise<Map<string, number>> {
  const highest = new Map<string, number>()
  for (const { folder, record, capturedAt } of await listSnapshots(threadFolder)) {
    const last = highest.get(record.name) ?? 0
    // If the records of one name carry 1, none and 5 in order of capture, the middle one becomes 2
    // and the name's highest is 5.
    const { imageVersion = last + 1 } = record
    // The time is stored too, because this write changes the record's modification time, from
    // which it may have been taken.
    if (!record.imageVersion) await writeSnapshotRecord(folder, { ...record, capturedAt, imageVersion })
    highest.set(record.name, Math.max(last, imageVersion))
  }
  return highest
}

async function listSnapshots(threadFolder: string) {
  const entries = await readdir(threadFolder, { withFileTypes: true })
  const names = entries
    .filter(entry => entry.isDirectory() && /^[0-9a-f]{64}$/.test(entry.name))
    .map(({ name }) => name)
  const snapshots = []
  // The later sort by time is stable, so going by name here gives records with equal times a fixed
  // order.
  for (const name of names.sort()) {
    const folder = join(threadFolder, name)
    const record = await findSnapshotRecord(folder)
    if (record) snapshots.push({ folder, record, capturedAt: record.capturedAt ?? (await creationTimeOf(folder)) })
  }
  return snapshots.sort((a, b) => a.capturedAt - b.capturedAt)
}

/** Not every file system knows when a folder was made. */
async function creationTimeOf(folder: string): Promise<number> {
  const { birthtimeMs } = await stat(folder)
  return birthtimeMs > 0 ? birthtimeMs : (await stat(join(folder, recordFile))).mtimeMs
}
