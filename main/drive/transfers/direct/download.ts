/*
 * Saves one cloud file to a place the user chooses. The service's ticket gives the name, size,
 * digest and address; the content then goes to a temporary file, by way of the cache or straight
 * from storage, and a rename puts it in place. The session is checked after each long wait, so a
 * transfer whose account has changed doesn't replace the chosen file. The temporary file is
 * removed however the attempt ends.
 */
import { constants } from 'node:fs'
import { copyFile, open, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import * as v from 'valibot'
import type { CloudDriveAnswers } from '../../../../common/drive/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { TooLargeError } from '../../../../lib/files/read-bounded.ts'
import { renamePatiently } from '../../../../lib/files/rename-patiently.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { integerFrom } from '../../../../lib/pure/integer-from.ts'
import { lenient } from '../../../../lib/pure/lenient.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import type { CloudFileCache } from '../../cache/cloud-file-cache.ts'
import type { DriveSession } from '../drive-session.ts'

interface DownloadDependencies {
  session: DriveSession
  cache: Pick<CloudFileCache, 'getOrFetchLeased'>
  chooseDownload(proposedName: string): Promise<string | undefined>
}

/**
 * The digest may be missing or null, but if present it must be 16 bytes in Base64: 22 characters
 * and two equals signs. The address is left unchecked here and goes through `session.target`
 * before use.
 */
const ticketSchema = v.object({
  name: v.string(),
  size_bytes: integerFrom(0),
  content_md5: v.nullish(v.pipe(v.string(), v.regex(/^[A-Za-z0-9+/]{22}==$/))),
  download_url: v.optional(v.unknown()),
  acl_revision: lenient(v.string()),
})

type Ticket = v.InferOutput<typeof ticketSchema>

const largestCachedBytes = 512 * MiB
const timeoutMs = 30 * 60_000
/** The folder has gone or its file system won't take the name. Left as they are, these would blame the service. */
const unfitPlaceCodes = ['ENOENT', 'EISDIR', 'ENAMETOOLONG', 'EINVAL', 'EPERM']

/** The chosen file is replaced in one step, and only by content that is whole. */
export async function download(
  nodeId: string,
  dependencies: DownloadDependencies,
): Promise<CloudDriveAnswers['download']> {
  const { session, chooseDownload } = dependencies
  const checked = v.safeParse(ticketSchema, await session.post(`/v1/drive/nodes/${nodeId}/download`))
  if (!checked.success) throw new DesktopError('CLOUD_STORAGE_INVALID', '云盘文件信息无效。')
  const ticket = checked.output
  // `basename` drops any folders in the service's name, so that it can't steer the proposed
  // location.
  const path = await chooseDownload(basename(ticket.name))
  if (!path) return { cancelled: true }
  session.check()

  // Placed beside the chosen file, because a rename replaces in one step only within one file
  // system.
  const temporary = join(dirname(path), `.vrd-cloud-${newId()}.tmp`)
  // Without a digest the cache could answer with an older version of the same size.
  const suitsCache = ticket.content_md5 && ticket.size_bytes <= largestCachedBytes
  try {
    const hit = suitsCache
      ? await copyFromCache(nodeId, ticket, temporary, dependencies)
      : await fetchInto(temporary, ticket, session)
    session.check()
    await renamePatiently(temporary, path)
    // `hit` is undefined for a direct fetch, which leaves `cache_hit` out instead of reporting a
    // miss.
    return hit === undefined ? { saved: true } : { saved: true, cache_hit: hit }
  } catch (error) {
    // Comes first, so that an error from the session check replaces whatever failure the change of
    // account caused.
    session.check()
    throw hasErrorCode(error, ...unfitPlaceCodes) ? unfitPlace(error) : error
  } finally {
    // After a successful rename nothing is left under this name, and `force` keeps that from being
    // an error.
    await rm(temporary, { force: true })
  }
}

/** Returns whether the cache had the file already. */
async function copyFromCache(nodeId: string, ticket: Ticket, path: string, { session, cache }: DownloadDependencies) {
  const { file, release } = await cache.getOrFetchLeased({
    nodeId,
    name: ticket.name,
    aclRevision: ticket.acl_revision,
    contentDigest: ticket.content_md5 ?? undefined,
    sizeBytes: ticket.size_bytes,
    downloadUrl: session.target(ticket.download_url),
    maxBytes: largestCachedBytes,
  })
  // The lease is held until the copy has ended, well or badly. COPYFILE_EXCL makes the copy fail
  // rather than overwrite an existing file.
  await copyFile(file.path, path, constants.COPYFILE_EXCL).finally(release)
  // The copy is flushed to disk before the caller renames it, so a crash can't leave the chosen
  // name on content that was never written. It is opened for writing because some systems won't
  // flush a read-only handle.
  const copy = await open(path, 'r+')
  await copy.sync().finally(() => copy.close())
  return file.hit
}

async function fetchInto(path: string, ticket: Ticket, session: DriveSession): Promise<undefined> {
  const { size_bytes: limitBytes, content_md5: md5 } = ticket
  // The declared size is also the limit, so a longer body is stopped while it arrives instead of
  // filling the disk.
  const limits = { limitBytes, timeoutMs, signal: session.signal, check: session.check }
  const received = await session.storage.download(session.target(ticket.download_url), path, limits).catch(error => {
    throw error instanceof TooLargeError ? integrityFailed('下载内容超过服务端声明的大小。') : error
  })
  if (!received) throw new DesktopError('CLOUD_DOWNLOAD_FAILED', '云盘文件下载失败。')
  // A short body is caught here: 990 bytes of a declared 1000 fail even without a digest. The
  // digest is compared only if the ticket had one.
  if (received.sizeBytes !== limitBytes || (md5 && received.md5 !== md5))
    throw integrityFailed('文件下载不完整，请重试。')
}

const unfitPlace = (cause: unknown) =>
  new DesktopError('CLOUD_DOWNLOAD_FAILED', '无法保存到所选位置，请换一个文件夹或名称。', undefined, { cause })

const integrityFailed = (message: string) => new DesktopError('CLOUD_INTEGRITY_FAILED', message)
