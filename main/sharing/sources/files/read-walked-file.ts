import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { folderShareLimits } from '../../../../common/sharing/index.ts'
import { openWithoutFollowing } from '../../../../lib/files/read-bounded.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import { withEntry } from '../../../files/index.ts'
import { fileStamp, locate, sourceChanged, statusOf, type WalkContext, type WalkedItem } from './walk.ts'

/** The chunk's buffer is used again once the promise has settled. */
type TakeChunk = (chunk: Uint8Array) => Promise<void>

/** Reads a file that is, before and after, the very one that the walk saw. Returns its SHA-256. */
export async function readWalkedFile(
  context: WalkContext,
  root: string,
  item: WalkedItem,
  take?: TakeChunk,
): Promise<string> {
  const place = await locate(context, root, item.projectPath)
  const file = await withEntry(place, openWithoutFollowing)
  try {
    if (fileStamp(await file.stat()) !== item.stamp) throw sourceChanged()
    const digest = await readChunks(file, item.entry.size_bytes, context.check, take)
    const now = await locate(context, root, item.projectPath)
    const stamps = [await file.stat(), await statusOf(now)].map(fileStamp)
    if (now.path !== place.path || stamps.some(stamp => stamp !== item.stamp)) throw sourceChanged()
    return digest
  } finally {
    await file.close()
  }
}

/** What was walked once, and is now gone or a link, has changed. */
export function asChange(error: unknown): never {
  throw hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ELOOP', 'LINK', 'INVALID_PATH') ? sourceChanged() : error
}

async function readChunks(file: FileHandle, sizeBytes: number, check: () => void, take?: TakeChunk): Promise<string> {
  const buffer = Buffer.allocUnsafe(Math.min(Math.max(sizeBytes, 1), folderShareLimits.chunkBytes))
  const hash = createHash('sha256')
  let count = 0
  while (true) {
    check()
    const { bytesRead } = await file.read(buffer, 0, buffer.length, count)
    if (bytesRead === 0) break
    count += bytesRead
    if (count > sizeBytes) throw sourceChanged()
    const chunk = buffer.subarray(0, bytesRead)
    hash.update(chunk)
    await take?.(chunk)
  }
  check()
  if (count !== sizeBytes) throw sourceChanged()
  return hash.digest('hex')
}
