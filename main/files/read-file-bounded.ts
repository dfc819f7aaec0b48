import type { FileHandle } from 'node:fs/promises'
import { DesktopError } from '../../common/errors/index.ts'
import { openWithoutFollowing, readBounded, TooLargeError } from '../../lib/files/read-bounded.ts'
import { MiB } from '../../lib/pure/sizes.ts'

export const previewLimitBytes = 20 * MiB

/** A regular file whose last name is no link. For a project's file, pass the path that `withEntry` gives. */
export async function readFileBounded(path: string, limitBytes = previewLimitBytes): Promise<Buffer> {
  const file = await openWithoutFollowing(path)
  try {
    const status = await file.stat()
    if (!status.isFile() || status.size > limitBytes) {
      throw new DesktopError('PREVIEW_LIMIT', `文件超过 ${limitBytes / MiB} MiB 限制或不是普通文件。`)
    }
    // The spare byte shows that the file has grown, and only then is a second buffer needed.
    const bytes = await readStart(file, status.size + 1)
    if (bytes.length <= status.size) return bytes
    return await readBounded(file.createReadStream({ start: 0, autoClose: false }), limitBytes)
  } catch (error) {
    throw error instanceof TooLargeError ? new DesktopError('PREVIEW_LIMIT', '读取时文件超过大小限制。') : error
  } finally {
    await file.close()
  }
}

async function readStart(file: FileHandle, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    // Node takes less than 2 GiB in one read.
    const { bytesRead } = await file.read(buffer, filled, Math.min(length - filled, 1024 * MiB), filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return buffer.subarray(0, filled)
}
