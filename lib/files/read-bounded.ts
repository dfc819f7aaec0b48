import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { clamp } from '../pure/clamp.ts'
import { KiB } from '../pure/sizes.ts'

export class TooLargeError extends Error {
  override readonly name = 'TooLargeError'

  constructor(readonly limitBytes: number) {
    super(`More than ${limitBytes} bytes`)
  }
}

/** Reads a file stream, a response body or the like to its end. One byte too many ends the source and throws. */
export async function readBounded(source: AsyncIterable<Uint8Array>, limitBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of source) {
    size += chunk.byteLength
    if (size > limitBytes) throw new TooLargeError(limitBytes)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}

/** Fails when the last name is a link. It doesn't block, so a pipe in the file's place can't hang the reader. */
export function openWithoutFollowing(path: string): Promise<FileHandle> {
  return open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0))
}

/** A regular file, not reached through a link. */
export async function readFileBounded(path: string, limitBytes: number): Promise<Buffer> {
  const file = await openWithoutFollowing(path)
  try {
    const status = await file.stat()
    if (!status.isFile()) throw new Error('Not a regular file')
    // A stream would take 64 KB twice for the smallest file. Some files that tell no size aren't empty.
    const highWaterMark = clamp(status.size + 1, 4 * KiB, 64 * KiB)
    return await readBounded(file.createReadStream({ autoClose: false, highWaterMark }), limitBytes)
  } finally {
    await file.close()
  }
}
