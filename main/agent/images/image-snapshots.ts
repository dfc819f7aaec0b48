import { cp, mkdir, rm, stat } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { InspectedImage } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { sniffImageType } from '../../../lib/pure/sniff-image-type.ts'
import { KeyedQueue } from '../../../lib/pure/waiting/keyed-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { dataUrlOf, readFileBounded } from '../../files/index.ts'
import { readSupportedImage } from '../messages/message-images.ts'
import { imageUnavailable, screenshotLimitBytes } from './screenshots.ts'
import {
  findSnapshotRecord,
  type ImageSnapshotRecord,
  numberSnapshots,
  writeSnapshotRecord,
} from './snapshot-records.ts'

export interface ImageSnapshotsDependencies {
  /** The account's runtime home. */
  home: string
  clock: Clock
}

const retryDelaysMs = [100, 300]

// By folder, and for the whole process: a connection, a copy and a deletion each have a store on the same files.
const itemWork = new KeyedQueue()
const threadLocks = new KeyedQueue()

/** Keeps every picture of a conversation as the agent saw it, whatever becomes of the file later. */
export class ImageSnapshots {
  private readonly root: string

  constructor(private readonly dependencies: ImageSnapshotsDependencies) {
    this.root = join(dependencies.home, 'image-snapshots')
  }

  /** The first capture of an item stands, also a failed one: a later look at the file might show another picture. */
  async capture(threadId: string, itemId: string, path: string, workspace: string): Promise<void> {
    // Read at once, not when the queue gets here: the agent's next step may draw the plot anew.
    const reading = readSupportedImage(path, workspace).catch(() => undefined)
    const folder = this.itemFolder(threadId, itemId)
    const saving = itemWork.run(folder, async () => {
      const isNew = await mkdir(folder, { recursive: true, mode: 0o700 })
      const record = isNew && (await underThreadLock(folder, () => this.begin(folder, path)))
      const image = await reading
      if (record) await finish(folder, record, image?.bytes)
    })
    // Whoever looks at the picture is told that it isn't there.
    await saving.catch(() => {})
  }

  /** For a screenshot, whose bytes never change: it replaces a snapshot that is incomplete. */
  async captureBytes(threadId: string, itemId: string, bytes: Uint8Array, name = '网页截图.png'): Promise<void> {
    if (bytes.length > screenshotLimitBytes || !sniffImageType(bytes)) throw imageUnavailable()
    const folder = this.itemFolder(threadId, itemId)
    await itemWork.run(folder, async () => {
      for (const delayMs of retryDelaysMs) {
        try {
          return await this.mend(folder, name, bytes)
        } catch {
          // The last attempt tells of the failure.
          await sleep(delayMs)
        }
      }
      await this.mend(folder, name, bytes)
    })
  }

  async inspect(threadId: string, itemId: string): Promise<InspectedImage> {
    const folder = this.itemFolder(threadId, itemId)
    const image = await itemWork.run(folder, () => findSaved(folder))
    if (!image) throw imageUnavailable()
    return image
  }

  settled(): Promise<void> {
    return itemWork.idle(this.root + sep)
  }

  async forkThread(sourceId: string, targetId: string): Promise<void> {
    if (sourceId === targetId) throw new DesktopError('INVALID_THREAD', '副本必须使用独立会话。')
    await this.settled()
    const source = this.threadFolder(sourceId)
    if (!(await unlessMissing(stat(source)))) return
    await cp(source, this.threadFolder(targetId), { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
  }

  async deleteThread(threadId: string): Promise<void> {
    await this.settled()
    await rm(this.threadFolder(threadId), { recursive: true, force: true })
  }

  private async mend(folder: string, name: string, bytes: Uint8Array): Promise<void> {
    if (await findSaved(folder)) return
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const record = await underThreadLock(
      folder,
      async () => (await findNumbered(folder).catch(() => undefined)) ?? this.begin(folder, name),
    )
    await finish(folder, record, bytes)
  }

  private async begin(folder: string, path: string): Promise<ImageSnapshotRecord> {
    const name = basename(path)
    const imageVersion = ((await numberSnapshots(dirname(folder))).get(name) ?? 0) + 1
    const capturedAt = this.dependencies.clock.now()
    const record = { version: 1, state: 'pending', path, name, capturedAt, imageVersion } as const
    await writeSnapshotRecord(folder, record)
    return record
  }

  private threadFolder(threadId: string): string {
    return join(this.root, sha256Hex(threadId))
  }

  private itemFolder(threadId: string, itemId: string): string {
    return join(this.threadFolder(threadId), sha256Hex(itemId))
  }
}

/** A record's number depends on all the others of its thread. */
function underThreadLock<T>(itemFolder: string, job: () => Promise<T>): Promise<T> {
  return threadLocks.run(dirname(itemFolder), job)
}

async function finish(folder: string, record: ImageSnapshotRecord, bytes: Uint8Array | undefined): Promise<void> {
  let state: ImageSnapshotRecord['state'] = 'failed'
  try {
    if (!bytes) return
    await writeAtomic(join(folder, 'image'), bytes)
    state = 'saved'
  } finally {
    await underThreadLock(folder, () => writeSnapshotRecord(folder, { ...record, state }))
  }
}

async function findNumbered(folder: string): Promise<ImageSnapshotRecord | undefined> {
  const record = await findSnapshotRecord(folder)
  if (!record || record.imageVersion) return record
  await numberSnapshots(dirname(folder))
  return findSnapshotRecord(folder)
}

/** Nothing for a snapshot that is missing, unfinished or damaged. */
async function findSaved(folder: string): Promise<InspectedImage | undefined> {
  const record = await underThreadLock(folder, () => findNumbered(folder)).catch(() => undefined)
  if (record?.state !== 'saved') return undefined
  const bytes = await readFileBounded(join(folder, 'image')).catch(() => undefined)
  const mediaType = bytes && sniffImageType(bytes)
  if (!mediaType) return undefined
  const { path, name, imageVersion } = record
  return { path, name, imageVersion, text: '', kind: 'image', size: bytes.length, dataURL: dataUrlOf(mediaType, bytes) }
}
