/*
 * Carries one hashed file through its upload: get a ticket, save its ids, send the bytes whole or
 * in parts, then ask the service to complete it. `run` sets that order, and the other methods are
 * its steps. The entry's saved phase and ids let a later run pick up the same upload, while
 * `freshness` tracks when the reservation was last renewed. The source is checked before and after
 * its bytes go out, because the digests were computed earlier and hold only for an unchanged file.
 */
import type { FileHandle } from 'node:fs/promises'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { Cooldown } from '../../../../lib/pure/waiting/cooldown.ts'
import type { Answer, DriveSession } from '../drive-session.ts'
import type { CloudTransferEntry, EntryPatch } from '../tasks/task-records.ts'
import type { TransferTask } from '../tasks/transfer-task.ts'
import { type ByteRange, type FileDigests, partsOf, readChunks } from './file-chunks.ts'
import {
  completionPath,
  expiryOf,
  findMissingParts,
  idsOf,
  isActive,
  isSignedFor,
  partPath,
  pendingUploadPath,
  preparedTicket,
  prepareItem,
  resumeInvalid,
  subjectOf,
  type UploadIds,
} from './upload-protocol.ts'
import { checkUploadSource, withSourceFile } from './upload-source.ts'

/** A file that has been hashed, and whose folder is in the drive. */
export interface ReadyFile {
  entry: CloudTransferEntry
  path: string
  parentId: string | null
  digests: FileDigests
  /** From the batch's request. Without one the upload is created by itself. */
  prepared?: { ticket: Answer; freshness: Cooldown }
}

interface EntryUploadDependencies {
  /**
   * `save` waits for the disk and `saveProgress` doesn't, so the choice between them matters at
   * each step.
   */
  task: Pick<TransferTask, 'save' | 'saveProgress'>
  session: DriveSession
  clock: Clock
}

const hourMs = 3_600_000
export const ticketFreshMs = 600_000
const progressIntervalMs = 300

/** Sends one file. Each step is saved before or right after its request, so a later run can find its place. */
export class EntryUpload {
  /** Runs until the reservation should be renewed. */
  private freshness: Cooldown | undefined

  constructor(
    private readonly source: ReadyFile,
    private readonly dependencies: EntryUploadDependencies,
  ) {}

  /** Returns the service's receipt, or its ticket when it holds the file already. */
  async run(): Promise<Answer> {
    const { entry, path } = this.source
    const { session, clock } = this.dependencies
    // Before anything is created at the service for a file that has since changed.
    await checkUploadSource(path, entry)
    session.check()
    const ticket = await this.obtainTicket()
    const subject = subjectOf(ticket, entry)
    const ids = idsOf(subject, entry)
    // Saved before any bytes go out, so that an interruption leaves the upload's ids behind.
    this.saveProgress(ids)
    if (isActive(subject)) return ticket

    this.freshness = new Cooldown(clock, ticketFreshMs)
    // A reservation with 40 minutes left is renewed at once; one with 90 waits until `freshness`
    // runs out.
    const lastsLongEnough = expiryOf(ticket) >= clock.now() + hourMs
    if (!lastsLongEnough) await this.renew(ids)
    await withSourceFile(path, entry.stamp, file =>
      entry.partSize ? this.sendParts(file, ticket, ids, entry.partSize) : this.sendWhole(file, ticket),
    )
    session.check()
    // Stored before the request: if its answer is lost, the entry shows that only the confirmation
    // was open.
    this.saveProgress({ phase: 'confirming', sent: entry.size })
    return session.post(completionPath(ids, entry))
  }

  private async obtainTicket(): Promise<Answer> {
    const { entry, parentId, prepared } = this.source
    const { task, session } = this.dependencies
    if (!prepared) {
      // Has to be on disk before the request leaves. After a crash, the flag tells that the
      // service may already know this upload.
      task.save(entry.seq, { attempted: true })
      return session.post(...creationOf(this.source))
    }
    if (prepared.freshness.isRunning) return prepared.ticket
    // The batch's ticket has gone stale, so the same item is prepared again by itself. Its
    // operation id makes the service answer with the same upload.
    const answer = await session.post('/v1/drive/transfers/prepare', { items: [prepareItem(entry, parentId)] })
    return preparedTicket(answer, entry.operationId)
  }

  private saveProgress(patch: EntryPatch): void {
    this.dependencies.task.saveProgress(this.source.entry.seq, patch)
  }

  private async renew(ids: UploadIds): Promise<void> {
    await this.dependencies.session.post(pendingUploadPath(ids, 'renew'))
    // Restarted only after the service has agreed; a failed renewal leaves the old cooldown as it
    // was.
    this.freshness = new Cooldown(this.dependencies.clock, ticketFreshMs)
  }

  private sendWhole(file: FileHandle, ticket: Answer): Promise<void> {
    const { entry, digests } = this.source
    this.saveProgress({ phase: 'uploading', sent: 0 })
    return this.send(file, ticket.upload_url, { start: 0, sizeBytes: entry.size, md5: digests.digest }, 0)
  }

  private async sendParts(file: FileHandle, ticket: Answer, ids: UploadIds, partSize: number): Promise<void> {
    const { entry, digests } = this.source
    const { session } = this.dependencies
    // An empty list is not a failure: every part is there, the loop does nothing, and `run` goes
    // on to completion.
    const missing = findMissingParts(ticket, partsOf(digests, entry.size, partSize), partSize)
    if (!missing) throw resumeInvalid('服务端分片布局与本地记录不一致。')
    // What isn't missing has been sent: for 20 MiB in parts of 8, with the first one stored, 20 -
    // 8 - 4 = 8 MiB.
    let sent = missing.reduce((rest, { sizeBytes }) => rest - sizeBytes, entry.size)
    this.saveProgress({ phase: 'uploading', sent })
    for (const part of missing) {
      // Asked before each part, since a large file can take far longer than one cooldown.
      if (!this.freshness?.isRunning) await this.renew(ids)
      const signed = await session.post(partPath(ids, part))
      if (!isSignedFor(signed, part)) throw resumeInvalid('分片签名参数无效。')
      await this.send(file, signed.upload_url, part, sent)
      // Counted once `send` has returned, so this figure replaces the running one from
      // reportingProgress.
      sent += part.sizeBytes
      this.saveProgress({ sent })
    }
  }

  private async send(file: FileHandle, address: unknown, range: ByteRange & { md5: string }, sentBefore: number) {
    const { entry, path } = this.source
    const { session } = this.dependencies
    const url = session.target(address)
    // Checked again here because waiting for a renewal or a signature may have given the file time
    // to change.
    await checkUploadSource(path, entry)
    const chunks = this.reportingProgress(readChunks(file, range, session.check), sentBefore)
    const isStored = await session.storage
      .upload(url, chunks, range, { timeoutMs: hourMs, signal: session.signal })
      // Also after a failure: a file that changes on its way looks like a broken connection or a refused digest.
      .finally(() => checkUploadSource(path, entry))
    session.check()
    if (!isStored) throw new DesktopError('CLOUD_UPLOAD_PAUSED', '网络传输中断，继续后会核对已有进度。')
  }

  /**
   * Counts chunks as the upload takes them, which runs ahead of what the service has stored. Saves
   * are spaced out by time, so the last chunks may go unreported; the callers save the final
   * figure.
   */
  private async *reportingProgress(chunks: AsyncIterable<Buffer>, sentBefore: number): AsyncGenerator<Buffer> {
    let sent = sentBefore
    let reportedAt = performance.now()
    for await (const chunk of chunks) {
      sent += chunk.length
      if (performance.now() - reportedAt > progressIntervalMs) {
        reportedAt = performance.now()
        this.saveProgress({ sent })
      }
      yield chunk
    }
  }
}

function creationOf({ entry, parentId, digests }: ReadyFile): [path: string, body: object] {
  // An entry stored without a protocol number is sent as version 2.
  const { versionNodeId, expectedVersionId, operationId, size, digest, partSize, protocol = 2 } = entry
  const layout = { protocol_version: protocol, part_size: partSize, part_md5: digests.parts }
  // A new file takes this route with or without parts; only new versions have separate addresses
  // for the two.
  if (!versionNodeId) return ['/v1/drive/multipart', { ...prepareItem(entry, parentId), ...layout }]
  const version = {
    operation_id: operationId,
    expected_version_id: expectedVersionId,
    size_bytes: size,
    content_md5: digest,
  }
  if (partSize) return ['/v1/drive/multipart/versions', { ...version, node_id: versionNodeId, ...layout }]
  return [`/v1/drive/nodes/${versionNodeId}/versions`, version]
}
