import { readSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { type SequenceWorkerData, sequenceFileVersion } from '../../common/files/index.ts'
import { FolderMovedError, withPinnedEntry } from '../../lib/files/pinned-folder.ts'
import { openWithoutFollowing } from '../../lib/files/read-bounded.ts'
import { hasErrorCode } from '../../lib/system-error.ts'

export const blockBytes = 65_536

export interface OpenFile {
  size: number
  /** Up to `length` bytes, and at most a block. The next read overwrites them. */
  read(position: number, length: number): Buffer
}

type Grant = Pick<SequenceWorkerData, 'path' | 'version'>

const changedError = () => new Error('文件已变化，请重新打开。')

/** Proves before and after `use` that the path names the granted file, so that no answer comes from another. */
export async function withGrantedFile<T>(grant: Grant, use: (file: OpenFile) => T): Promise<T> {
  const { handle, size } = await openGranted(grant)
  try {
    const block = Buffer.allocUnsafe(blockBytes)
    // The thread has nothing else to do, and a trip to the thread pool costs more than reading a block.
    const read: OpenFile['read'] = (position, length) =>
      block.subarray(0, readSync(handle.fd, block, 0, Math.min(length, blockBytes), position))
    const result = use({ size, read })
    await verifyGrantedFile(grant)
    return result
  } finally {
    await handle.close()
  }
}

export async function verifyGrantedFile(grant: Grant): Promise<void> {
  await (await openGranted(grant)).handle.close()
}

async function openGranted({ path, version }: Grant): Promise<{ handle: FileHandle; size: number }> {
  const handle = await withPinnedEntry(path, openWithoutFollowing).catch(error => {
    throw error instanceof FolderMovedError || hasErrorCode(error, 'ELOOP') ? changedError() : error
  })
  try {
    const status = await handle.stat({ bigint: true })
    if (!status.isFile() || sequenceFileVersion(status) !== version) throw changedError()
    return { handle, size: Number(status.size) }
  } catch (error) {
    await handle.close()
    throw error
  }
}

export function* readBlocks(file: OpenFile, start: number, end: number): Generator<Buffer> {
  for (let position = start; position < end; ) {
    const block = file.read(position, end - position)
    if (block.length === 0) return
    position += block.length
    yield block
  }
}
