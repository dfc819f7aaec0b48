/*
 * Makes sure that what gets uploaded is still what was scanned. A stamp made from a file's stats
 * stands for its state: the path is held against it, then the opened handle, and hashing repeats
 * the path check once the content is read. A difference is thrown as a `CLOUD_FILE_CHANGED` error.
 */
import type { Stats } from 'node:fs'
import { type FileHandle, lstat, realpath } from 'node:fs/promises'
import { DesktopError } from '../../../../common/errors/index.ts'
import { openWithoutFollowing } from '../../../../lib/files/read-bounded.ts'
import { unlessMissing } from '../../../../lib/system-error.ts'
import type { CloudTransferEntry } from '../tasks/task-records.ts'
import { digestChunks, type FileDigests, readChunks } from './file-chunks.ts'

type Source = Pick<CloudTransferEntry, 'kind' | 'stamp'>

export const sourceChangedMessage = '源文件已变化，请重新选择内容。'

export const fileChanged = (message: string) => new DesktopError('CLOUD_FILE_CHANGED', message)

export function sourceStamp({ size, mtimeMs, ctimeMs, dev, ino }: Stats): string {
  return [size, mtimeMs, ctimeMs, dev, ino].join(':')
}

/** The real path tells when a folder on the way has been replaced by a link. */
export async function checkUploadSource(path: string, source: Source, message = sourceChangedMessage): Promise<void> {
  // Together, since each small file is checked five times.
  const [status, real] = await Promise.all([lstat(path), unlessMissing(realpath(path))])
  // A folder's stamp isn't compared, so a change in what it holds doesn't count here.
  const isSame =
    source.kind === 'folder' ? status.isDirectory() : status.isFile() && sourceStamp(status) === source.stamp
  if (!isSame || real !== path) throw fileChanged(message)
}

/** Opens the very file that was scanned. */
export async function withSourceFile<Result>(
  path: string,
  stamp: string,
  work: (file: FileHandle) => Promise<Result>,
  message = '源文件已变化。',
): Promise<Result> {
  const file = await openWithoutFollowing(path)
  try {
    // The stats are those of the open handle, so a file swapped in after the path was checked is
    // caught here.
    if (sourceStamp(await file.stat()) !== stamp) throw fileChanged(message)
    return await work(file)
  } finally {
    await file.close()
  }
}

export async function hashUploadSource(
  path: string,
  entry: CloudTransferEntry,
  check: () => void,
): Promise<FileDigests> {
  await checkUploadSource(path, entry)
  check()
  const { digest, parts, sizeBytes } = await withSourceFile(path, entry.stamp, file =>
    digestChunks(readChunks(file, { start: 0, sizeBytes: entry.size }, check), entry.partSize),
  )
  // A write during the read shows only now, in the times of the stamp.
  await checkUploadSource(path, entry)
  check()
  // Without an earlier digest the new one is compared with itself, so only the size can fail.
  if (sizeBytes !== entry.size || digest !== (entry.digest ?? digest)) {
    throw fileChanged('源文件内容已变化，请重新选择内容。')
  }
  return { digest, parts }
}
