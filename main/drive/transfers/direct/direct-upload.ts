import type { FileHandle } from 'node:fs/promises'
import type { Clock } from '../../../../lib/pure/clock.ts'
import type { CloudFileCache } from '../../cache/cloud-file-cache.ts'
import type { DriveSession } from '../drive-session.ts'
import type { OlderJournals } from '../older-journals.ts'
import type { Succession } from '../tasks/task-records.ts'
import { type ByteRange, type FileDigests, readChunks } from '../upload/file-chunks.ts'

export interface DirectUploadDependencies {
  session: DriveSession
  cache: Pick<CloudFileCache, 'leaseUploadSource'>
  journals: OlderJournals
  clock: Clock
  /** Called for each file, also of a folder. */
  onUploaded(): void
}

export interface DirectUpload extends Succession {
  path: string
  parentId: string | null
  /** The file's own unless given. */
  name?: string
  /** Given by a caller that keeps it for the next try. */
  operationId?: string
  expectedMd5?: string
}

/** A file that is open and has been hashed. */
export interface OpenUpload extends DirectUpload, FileDigests {
  file: FileHandle
  name: string
  size: number
}

const putTimeoutMs = 15 * 60_000
const recordLifetimeMs = 7 * 24 * 3_600_000

export function unexpired<Stored extends { createdAt: number }>(records: Stored[], clock: Clock): Stored[] {
  return records.filter(({ createdAt }) => clock.now() - createdAt <= recordLifetimeMs)
}

/** Returns whether the store took the bytes. */
export function putRange(
  session: DriveSession,
  address: unknown,
  file: FileHandle,
  range: ByteRange & { md5: string },
) {
  const limits = { timeoutMs: putTimeoutMs, signal: session.signal }
  const chunks = readChunks(file, range, session.check)
  return session.storage.upload(session.target(address), chunks, range, limits).finally(session.check)
}
