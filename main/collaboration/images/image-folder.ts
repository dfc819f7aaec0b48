/*
 * Stores sealed images as one file each, with a sealed index that tells which path each belongs to
 * and when it was last used. The records in memory lead, and the index file follows them after a
 * short delay. Changes to files go through one serial queue once the folder is open, so a removal
 * can't overtake an earlier write; reads don't wait for that queue. Opening loads the index and
 * deletes image files it doesn't name. Closing comes last, because it wipes the key.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { CacheCipher, recordOverheadBytes } from './cache-cipher.ts'
import { type CachedImage, imageTypeSchema, largestHeaderBytes, packImage, unpackImage } from './cached-image.ts'

/**
 * Serves both as the file's name and as the id it is sealed under. Image ids are 64 hex digits, so
 * none can equal it.
 */
const indexId = 'index'
const largestIndexBytes = 4 * MiB
const indexDelayMs = 1000

const indexSchema = v.array(
  v.object({
    id: v.string(),
    path: v.string(),
    contentType: imageTypeSchema,
    bytes: integerFrom(0),
    /** When the image was last used. */
    at: v.pipe(v.number(), v.finite()),
  }),
)

type IndexRecord = v.InferOutput<typeof indexSchema>[number]

export interface Budget {
  bytes: number
  entries: number
}

export interface ImageFolderDependencies {
  folder: string
  owner: string
  sealer: Sealer
  clock: Clock
  disk: Budget
}

/** One owner's images on disk. All of them can be fetched again, so whatever fails here only costs a download. */
export class ImageFolder {
  private readonly records = new Map<string, IndexRecord>()
  private readonly writes = new SerialQueue()
  private readonly timers = new Timers()
  /**
   * Bytes of images that wait in the queue or are being written; each waiting image is still held
   * in memory.
   */
  private queuedBytes = 0
  /**
   * Whether the records have changed since the index was last written.
   */
  private indexIsStale = false
  private indexTimer: (() => void) | undefined
  private closed = false

  private constructor(
    private readonly dependencies: ImageFolderDependencies,
    private readonly cipher: CacheCipher,
  ) {}

  static async open(dependencies: ImageFolderDependencies): Promise<ImageFolder> {
    const cipher = await CacheCipher.load(
      join(dependencies.folder, 'key.encrypted'),
      dependencies.owner,
      dependencies.sealer,
    )
    const images = new ImageFolder(dependencies, cipher)
    // An index that is missing, damaged or of another shape counts as empty, and the next step
    // then removes the image files. A key that fails to load is not caught here, but rejects the
    // opening.
    for (const record of await images.readIndex().catch(() => [])) images.records.set(record.path, record)
    await images.removeOrphans()
    return images
  }

  async find(path: string): Promise<CachedImage | undefined> {
    const record = this.records.get(path)
    if (!record) return undefined
    try {
      // The index tells how large the image is, so a file that is larger than image, header and
      // sealing together is not read in full.
      const image = unpackImage(await this.readRecord(record.id, record.bytes + largestHeaderBytes))
      const matches = image.path === path && image.contentType === record.contentType
      if (!matches || image.bytes.length !== record.bytes) throw new Error('Cache entry mismatch')
      return image
    } catch {
      // Whatever went wrong, the caller sees a miss and the entry is removed in the background.
      this.inBackground(() => this.remove(record))
      return undefined
    }
  }

  touch(path: string): void {
    const record = this.records.get(path)
    if (!record) return
    // Changes the record in place, so the new time reaches the disk with the next index.
    record.at = this.dependencies.clock.now()
    this.saveIndexSoon()
  }

  /** A burst of images never queues more than the folder could hold. */
  keep(image: CachedImage): void {
    const { path, contentType, bytes } = image
    // With a disk budget of 128 MiB and 120 MiB queued, an image of 10 MiB is not stored. It is
    // skipped, not postponed.
    if (this.queuedBytes + bytes.length > this.dependencies.disk.bytes) return
    this.queuedBytes += bytes.length
    this.inBackground(async () => {
      const id = this.cipher.entryId(path)
      // The room is given back even if the write fails. The failure then ends this work, and no
      // record is added.
      await this.writeRecord(id, packImage(image)).finally(() => {
        this.queuedBytes -= bytes.length
      })
      // Added only after the file is written, so the index doesn't name an image that was never
      // stored.
      this.records.set(path, { id, path, contentType, bytes: bytes.length, at: this.dependencies.clock.now() })
      this.saveIndexSoon()
      await this.trim()
    })
  }

  newestFirst(): IndexRecord[] {
    // Sorts a copy; the order of the map itself doesn't matter.
    return [...this.records.values()].sort((a, b) => b.at - a.at)
  }

  forget(path: string): void {
    // Done at once, so a lookup misses even before the queued removal has run.
    this.records.delete(path)
    // Also without a record, which a write that is queued before this has yet to add.
    this.inBackground(() => this.remove({ path, id: this.cipher.entryId(path) }))
  }

  clear(): Promise<void> {
    this.records.clear()
    return this.writes.run(async () => {
      // Writes that were queued before this have added their records since.
      this.records.clear()
      // Forces the write even if nothing has changed. With no records left, every image file is
      // then an orphan and is removed.
      this.indexIsStale = true
      await this.saveIndex()
      await this.removeOrphans()
    })
  }

  async close(): Promise<void> {
    // The order matters. The last save is queued before the folder counts as closed, since later
    // background work is dropped, and the key is wiped only when the queue is idle, since waiting
    // writes still seal with it.
    this.timers.close()
    this.inBackground(() => this.saveIndex())
    this.closed = true
    await this.writes.idle()
    this.cipher.forget()
  }

  private async readIndex(): Promise<IndexRecord[]> {
    const records = v.parse(indexSchema, JSON.parse(String(await this.readRecord(indexId, largestIndexBytes))))
    // The id follows from the key and the path, so it can be checked. A single mismatch discards
    // the whole index.
    return records.every(({ id, path }) => id === this.cipher.entryId(path)) ? records : []
  }

  /** Images whose index was lost or never written, and what a crash left half written. */
  private async removeOrphans(): Promise<void> {
    const { folder } = this.dependencies
    const known = new Set([...this.records.values()].map(({ id }) => `${id}.encrypted`))
    // The key and the index don't have names of 64 hex digits, so they stay.
    const isOrphan = (name: string) =>
      name.endsWith('.tmp') || (/^[0-9a-f]{64}\.encrypted$/.test(name) && !known.has(name))
    for (const name of (await readdir(folder)).filter(isOrphan)) await rm(join(folder, name), { force: true })
  }

  private async trim(): Promise<void> {
    const { disk } = this.dependencies
    const oldestFirst = this.newestFirst().reverse()
    let totalBytes = oldestFirst.reduce((sum, record) => sum + record.bytes, 0)
    // With a budget of 24 bytes and three images of 12, the total is 36: the oldest goes, 24 is
    // left, and the loop ends. Both limits have to be met.
    for (const record of oldestFirst) {
      if (totalBytes <= disk.bytes && this.records.size <= disk.entries) return
      totalBytes -= record.bytes
      await this.remove(record)
    }
  }

  private async remove({ id, path }: Pick<IndexRecord, 'id' | 'path'>): Promise<void> {
    this.records.delete(path)
    this.saveIndexSoon()
    await rm(this.fileOf(id), { force: true })
  }

  private saveIndexSoon(): void {
    this.indexIsStale = true
    // One timer serves all changes within the delay. It is unset when it fires, so a later change
    // starts another.
    this.indexTimer ??= this.timers.after(indexDelayMs, () => {
      this.indexTimer = undefined
      this.inBackground(() => this.saveIndex())
    })
  }

  private async saveIndex(): Promise<void> {
    if (!this.indexIsStale) return
    // Lowered before the write, so a change made meanwhile raises it again. A failed write raises
    // it too, and the next save tries once more.
    this.indexIsStale = false
    await this.writeRecord(indexId, Buffer.from(JSON.stringify([...this.records.values()]))).catch(() => {
      this.indexIsStale = true
    })
  }

  private inBackground(work: () => Promise<void>): void {
    // Failures are dropped here, and the queue goes on with the next work. After closing, nothing
    // more is accepted.
    if (!this.closed) this.writes.run(work).catch(() => {})
  }

  private async readRecord(id: string, limitBytes: number): Promise<Buffer> {
    return this.cipher.open(id, await readFileBounded(this.fileOf(id), limitBytes + recordOverheadBytes))
  }

  private writeRecord(id: string, plain: Uint8Array): Promise<void> {
    return writeAtomic(this.fileOf(id), this.cipher.seal(id, plain))
  }

  private fileOf(id: string): string {
    return join(this.dependencies.folder, `${id}.encrypted`)
  }
}
