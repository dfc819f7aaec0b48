/*
 * Looks up one cache entry on disk and, when it can't be used, downloads it. An entry is a
 * metadata file and a data file that must agree with each other and with the request. A download
 * goes to a temporary file first and takes its final name only after its size and digest are
 * checked. Callers get the same description either way, with hit telling the two apart.
 */
import { mkdir, rm, stat, utimes } from 'node:fs/promises'
import { TooLargeError } from '../../../lib/files/read-bounded.ts'
import { renamePatiently } from '../../../lib/files/rename-patiently.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { Digested, ObjectStorage } from '../storage/object-storage.ts'
import {
  type CachedDriveFile,
  type CacheEntry,
  type CacheEntryMeta,
  cacheError,
  type DriveFileRequest,
  findRecord,
  metaPath,
} from './cache-entry.ts'

interface DownloadDependencies {
  storage: Pick<ObjectStorage, 'download'>
  limitBytes: number
  now: Date
  signal: AbortSignal
}

const downloadTimeoutMs = 30 * 60_000

export const tooLargeError = () => cacheError('云盘文件超过本地缓存限制。')

/** The entry's file, if it is the one that was asked for. Its time becomes that of its last use. */
export async function findCached(
  entry: CacheEntry,
  request: DriveFileRequest,
  now: Date,
): Promise<CachedDriveFile | undefined> {
  const { cacheKey, folder, path } = entry
  // The path contains the file's name but the key doesn't. After a rename in the drive the
  // metadata is found and the file is not, so it is downloaded again under the new name.
  const [meta, stats] = await Promise.all([findRecord(metaPath(folder, cacheKey)), unlessMissing(stat(path))])
  if (!meta || !stats) return undefined
  // A digest or size that the request leaves out is taken from what is there and so always
  // matches. versionId and aclRevision get no such default: left out, they match only metadata
  // that lacks them too.
  const { nodeId, versionId, aclRevision, contentDigest = meta.contentDigest, sizeBytes = stats.size } = request
  const wanted = Object.entries({ cacheKey, nodeId, versionId, aclRevision, contentDigest })
  if (sizeBytes !== stats.size || wanted.some(([field, value]) => meta[field] !== value)) return undefined
  // The sweep reads this time as the last use when it decides what goes first.
  await utimes(path, now, now)
  return fileOf(entry, request, { sizeBytes, md5: typeof meta.md5 === 'string' ? meta.md5 : '' }, true)
}

/** Only a whole and verified download becomes an entry. */
export async function downloadEntry(
  entry: CacheEntry,
  request: DriveFileRequest,
  dependencies: DownloadDependencies,
): Promise<CachedDriveFile> {
  const { storage, limitBytes, now, signal } = dependencies
  // In the entry's own folder, so the final step is a plain rename. The suffix is what roleOf uses
  // to tell unfinished files from data.
  const temporary = `${entry.path}.tmp-${newId()}`
  await mkdir(entry.folder, { recursive: true, mode: 0o700 })
  try {
    const received = await storage.download(request.downloadUrl, temporary, {
      limitBytes,
      timeoutMs: downloadTimeoutMs,
      signal,
    })
    if (!received) throw cacheError('云盘文件下载失败。')
    const {
      sizeBytes = received.sizeBytes,
      contentDigest = received.md5,
      nodeId,
      versionId,
      aclRevision,
      name,
    } = request
    // Values that the request left out were filled from the download above, so only those it named
    // are really checked.
    if (sizeBytes !== received.sizeBytes || contentDigest !== received.md5) throw cacheError('云盘文件校验失败。')
    const { cacheKey } = entry
    const meta: CacheEntryMeta = {
      cacheKey,
      nodeId,
      versionId,
      aclRevision,
      contentDigest,
      ...received,
      name,
      createdAt: now.toISOString(),
    }
    // Metadata first, data last: if the work stops in between and no file is there, findCached
    // sees a miss.
    await writeAtomic(metaPath(entry.folder, cacheKey), JSON.stringify(meta))
    await renamePatiently(temporary, entry.path)
    return fileOf(entry, request, received, false)
  } catch (error) {
    // Nothing partial stays behind, and force lets this pass when the file was never created.
    await rm(temporary, { force: true })
    // Only the size error is reworded; an abort or a network error reaches the caller as it is.
    throw error instanceof TooLargeError ? tooLargeError() : error
  }
}

function fileOf(
  { cacheKey, path }: CacheEntry,
  request: DriveFileRequest,
  content: Digested,
  hit: boolean,
): CachedDriveFile {
  // The name comes from the request and not from the metadata, which may hold an older one.
  const { name, versionId, aclRevision } = request
  return { cacheKey, path, hit, ...content, name, versionId, aclRevision }
}
