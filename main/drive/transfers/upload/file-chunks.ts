import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { MiB } from '../../../../lib/pure/sizes.ts'

export interface ByteRange {
  start: number
  sizeBytes: number
}

/** MD5s in base64: of the whole, and of each part in order. An empty file has no parts. */
export interface FileDigests {
  digest: string
  parts: string[]
}

export interface FilePart extends ByteRange {
  /** From 1. */
  number: number
  md5: string
}

/** Ends early where the file does. `check` is asked after each read, since an account can end while a slow disk reads. */
export async function* readChunks(
  file: FileHandle,
  { start, sizeBytes }: ByteRange,
  check: () => void,
): AsyncGenerator<Buffer> {
  for (let offset = 0; offset < sizeBytes; ) {
    const buffer = Buffer.allocUnsafe(Math.min(MiB, sizeBytes - offset))
    const { bytesRead } = await file.read(buffer, 0, buffer.length, start + offset)
    if (bytesRead === 0) return
    check()
    offset += bytesRead
    yield buffer.subarray(0, bytesRead)
  }
}

/** Whole and parts in one pass. Without a part size the whole is the only part. */
export async function digestChunks(
  chunks: AsyncIterable<Buffer>,
  partSize?: number,
): Promise<FileDigests & { sizeBytes: number }> {
  const whole = createHash('md5')
  const parts = partSize ? new PartDigests(partSize) : undefined
  let sizeBytes = 0
  for await (const chunk of chunks) {
    whole.update(chunk)
    parts?.update(chunk)
    sizeBytes += chunk.length
  }
  const digest = whole.digest('base64')
  return { digest, sizeBytes, parts: parts?.finish() ?? (sizeBytes > 0 ? [digest] : []) }
}

export function partsOf({ parts }: FileDigests, fileBytes: number, partSize: number): FilePart[] {
  return parts.map((md5, index) => {
    const start = index * partSize
    return { number: index + 1, md5, start, sizeBytes: Math.min(partSize, fileBytes - start) }
  })
}

class PartDigests {
  private readonly finished: string[] = []
  private hash = createHash('md5')
  private filled = 0

  constructor(private readonly partSize: number) {}

  update(chunk: Buffer): void {
    for (let rest = chunk; rest.length > 0; ) {
      const piece = rest.subarray(0, this.partSize - this.filled)
      this.hash.update(piece)
      this.filled += piece.length
      rest = rest.subarray(piece.length)
      if (this.filled === this.partSize) this.closePart()
    }
  }

  finish(): string[] {
    if (this.filled > 0) this.closePart()
    return this.finished
  }

  private closePart(): void {
    this.finished.push(this.hash.digest('base64'))
    this.hash = createHash('md5')
    this.filled = 0
  }
}
