import { type FileHandle, readFile, rm } from 'node:fs/promises'
import { SerialQueue } from '../pure/waiting/serial-queue.ts'
import { unlessMissing } from '../system-error.ts'
import { keepUnreadableCopy } from './keep-unreadable-copy.ts'
import { readFileBounded } from './read-bounded.ts'
import { writeAtomic } from './write-atomic.ts'

export interface Sealer {
  encrypt(text: string): Promise<Uint8Array>
  decrypt(bytes: Uint8Array): Promise<string>
}

/** For a large text: other work gets its turn between the pieces. The file has the same form as one of `encrypt`. */
export interface BulkSealer extends Sealer {
  /** Fills an empty file. Bytes are a text's UTF-8. */
  encryptInto(file: FileHandle, pieces: Iterable<string | Uint8Array>): Promise<void>
}

/** For a text too large to hold at once. */
export interface PiecewiseSealer extends BulkSealer {
  /**
   * Hands over the text as UTF-8, which is proven genuine only once this has resolved.
   * Hands over nothing for a file in an older form, which only `decrypt` opens.
   */
  decryptFrom(file: FileHandle, take: (piece: Buffer) => void): Promise<void>
}

/** One sealed JSON file with one writer. A file that couldn't be read is never saved over without a copy. */
export class SealedStore<T> {
  private readonly queue = new SerialQueue()
  private unreadable = false

  /** `parse` checks what the file holds, and throws when that isn't a `T`. */
  constructor(
    private readonly path: string,
    private readonly sealer: Sealer,
    private readonly parse: (stored: unknown) => T,
  ) {}

  /** Returns nothing for a missing file, and throws for one that is there but can't be read. */
  read(): Promise<T | undefined> {
    return this.queue.run(async () => {
      this.unreadable = true
      const bytes = await unlessMissing(readFile(this.path))
      const value = bytes && this.parse(JSON.parse(await this.sealer.decrypt(bytes)))
      this.unreadable = false
      return value
    })
  }

  /** `lastCheck` may throw to call the write off, at the last moment at which nothing has changed yet. */
  write(value: T, lastCheck?: () => void): Promise<void> {
    const text = JSON.stringify(value)
    const prepare = async () => {
      if (this.unreadable) await keepUnreadableCopy(this.path)
      this.unreadable = false
      lastCheck?.()
    }
    return this.queue.run(async () => writeAtomic(this.path, await this.sealer.encrypt(text), { lastCheck: prepare }))
  }

  clear(): Promise<void> {
    return this.queue.run(() => rm(this.path, { force: true }))
  }

  flush(): Promise<void> {
    return this.queue.idle()
  }
}

/** For a file whose loss is no harm, so that no copy of an unreadable one is kept. Fails for a missing one, too. */
export async function readSealedJson(path: string, sealer: Sealer, limitBytes: number): Promise<unknown> {
  return JSON.parse(await sealer.decrypt(await readFileBounded(path, limitBytes)))
}

/** Returns the file's size. */
export async function writeSealedJson(path: string, sealer: Sealer, value: unknown): Promise<number> {
  const bytes = await sealer.encrypt(JSON.stringify(value))
  await writeAtomic(path, bytes)
  return bytes.length
}
