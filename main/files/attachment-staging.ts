/*
 * Stores each attachment as two files, its data and a JSON record, and keeps a map from id to
 * entry. Adding checks the input and the limits, writes both files and only then enters the
 * attachment in the map. Another instance can rebuild that map from the ids with `restore`.
 * `resolve` looks only at the map, so ids must have been added or restored before. Additions and
 * `discard` share a queue and run one after another.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { DesktopError } from '../../common/errors/index.ts'
import { type AttachmentInput, attachmentLimits, type StagedAttachment } from '../../common/files/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { sniffImageType } from '../../lib/pure/sniff-image-type.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { dataUrlOf } from './data-url.ts'
import { readFileBounded } from './read-file-bounded.ts'

export interface StagedEntry {
  record: StagedAttachment
  /** Of the data file. */
  path: string
}

const invalid = (message: string) => new DesktopError('INVALID_ATTACHMENT', message)

/**
 * Only the extension of the user's name reaches the disk, in lower case and stripped of other
 * characters. `counts.CSV` gives the id and `.csv`, and `notes` the id alone.
 */
export function attachmentCopyName({ id, name }: Pick<StagedAttachment, 'id' | 'name'>): string {
  return (
    id +
    extname(name)
      .toLowerCase()
      .replace(/[^.a-z0-9]/g, '')
  )
}

/** Keeps the files of a message in a private folder until it is sent or dropped. */
export class AttachmentStaging {
  private readonly entries = new Map<string, StagedEntry>()
  /** Additions that overlapped would each pass the limits alone. */
  private readonly queue = new SerialQueue()

  constructor(
    private readonly directory: string,
    /** Lifts the limits of one message. */
    readonly retained = false,
  ) {}

  add(input: AttachmentInput): Promise<StagedAttachment> {
    return this.queue.run(async () => {
      if (!isAttachmentInput(input)) throw invalid('附件必须是 20 MiB 以内的有效文件。')
      if (!this.retained) this.requireRoomFor(input.bytes.length)
      // A mismatched image is refused here, before anything is written.
      const entry = this.entryOf(recordOf(input))
      await mkdir(this.directory, { recursive: true, mode: 0o700 })
      try {
        await writeFile(entry.path, input.bytes, { flag: 'wx', mode: 0o600 })
        await writeFile(this.metadataPathOf(entry), JSON.stringify(entry.record), { flag: 'wx', mode: 0o600 })
      } catch (error) {
        // Nobody would ever know of the files again, and the disk may be full.
        await this.delete(entry)
        throw error
      }
      this.entries.set(entry.record.id, entry)
      return entry.record
    })
  }

  async restore(references: readonly { id: string }[]): Promise<void> {
    for (const { id } of references) {
      // The id becomes part of a path, so anything but 36 hex digits and hyphens is skipped.
      if (!/^[0-9a-f-]{36}$/.test(id)) continue
      const read = (suffix: string) => readFile(join(this.directory, id + suffix), 'utf8')
      // The order matters. For a JSON attachment, `.json` is the user's data, and its record lies
      // in `.meta.json`. For others the first read finds nothing. If both are missing, the whole
      // restore fails.
      const stored = (await unlessMissing(read('.meta.json'))) ?? (await read('.json'))
      const entry = this.entryOf({ ...JSON.parse(stored), id })
      // The bytes are dropped. The read shows that the data file is there before the entry is
      // offered.
      await readFileBounded(entry.path)
      this.entries.set(id, entry)
    }
  }

  async remove(id: string): Promise<void> {
    const entry = this.entries.get(id)
    if (!entry) throw invalid('附件已失效。')
    await this.delete(entry)
  }

  resolve(ids: readonly string[]): StagedEntry[] {
    // A set drops repeats, so a smaller size means that an id was given twice.
    if (!Array.isArray(ids) || ids.length > attachmentLimits.count || new Set(ids).size < ids.length) {
      throw invalid('附件列表无效。')
    }
    return ids.map(id => {
      const entry = this.entries.get(id)
      if (!entry) throw invalid('附件已失效，请重新添加。')
      return entry
    })
  }

  discard(): Promise<void> {
    // Waits for additions already in the queue, so their files are deleted too. The entries are
    // copied first because `delete` changes the map.
    return this.queue.run(async () => {
      for (const entry of [...this.entries.values()]) await this.delete(entry)
    })
  }

  /** The files stay. */
  reset(): void {
    this.entries.clear()
  }

  private requireRoomFor(size: number): void {
    // The sum starts with the new file's size. With 35 MiB staged, another 6 MiB makes 41 and is
    // refused, even if there are fewer than eight files.
    const total = [...this.entries.values()].reduce((sum, { record }) => sum + record.size, size)
    if (this.entries.size >= attachmentLimits.count || total > attachmentLimits.totalBytes) {
      throw new DesktopError('ATTACHMENT_LIMIT', '每次最多 8 个附件，总计 40 MiB。')
    }
  }

  private async delete(entry: StagedEntry): Promise<void> {
    // `force` lets a missing file pass, which `add` needs when it failed before the record was
    // written. If a removal fails, the entry stays in the map.
    for (const path of [entry.path, this.metadataPathOf(entry)]) await rm(path, { force: true })
    this.entries.delete(entry.record.id)
  }

  private entryOf(record: StagedAttachment): StagedEntry {
    // The path follows from the record alone, so `restore` finds the file that `add` wrote.
    return { record, path: join(this.directory, attachmentCopyName(record)) }
  }

  /** The data of a JSON attachment has the usual name already. */
  private metadataPathOf({ record, path }: StagedEntry): string {
    return join(this.directory, record.id + (path.endsWith('.json') ? '.meta.json' : '.json'))
  }
}

function isAttachmentInput(input: unknown): boolean {
  if (!isRecord(input)) return false
  const { name, bytes } = input
  // Control characters and both kinds of slash are refused on every system. Empty files are
  // refused below.
  if (typeof name !== 'string' || !/^[^\x00-\x1f\\/]{1,255}$/.test(name) || name !== basename(name)) return false
  return bytes instanceof Uint8Array && bytes.length > 0 && bytes.length <= attachmentLimits.fileBytes
}

function recordOf({ name, bytes }: AttachmentInput): StagedAttachment {
  const imageType = sniffImageType(bytes)
  // The content decides: a PNG named `a.txt` is staged as an image, while `photo.PNG` without
  // image bytes is refused.
  if (!imageType && /\.(png|jpe?g|gif|webp)$/i.test(name)) throw invalid('图片格式与内容不匹配。')
  const file = { id: newId(), name, size: bytes.length }
  return imageType ? { ...file, kind: 'image', dataURL: dataUrlOf(imageType, bytes) } : { ...file, kind: 'file' }
}
