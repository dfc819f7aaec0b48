/*
 * Keeps uploaded files until a message takes them, with a row in the database and the bytes in the
 * object store under the same id. A file is unsent while operation_id is null: take sets it,
 * release clears it, and only unsent files expire. There is no timer; each accepted upload first
 * clears what is too old.
 */
import type { UploadedFile } from '../http/body.ts'
import { chunked, type Reply } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import { dayMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId, sha256 } from '../store/tokens.ts'
import { refusal } from './refusals.ts'

/** As a message names it to the computer. */
interface Attachment {
  id: string
  name: string
  size: number
  mime: string
  sha256: string
}

export const attachmentTables = `
  CREATE TABLE cloud_attachments (
    id TEXT PRIMARY KEY, computer_id TEXT NOT NULL REFERENCES cloud_computers, project_id TEXT NOT NULL,
    upload_id TEXT NOT NULL, name TEXT NOT NULL, size INTEGER NOT NULL, mime TEXT NOT NULL, sha256 TEXT NOT NULL,
    uploaded_at INTEGER NOT NULL, operation_id TEXT, UNIQUE (computer_id, upload_id))`

export const attachmentLimitBytes = 20 * mib
/**
 * Two files of the largest size just fit in a message.
 */
const messageLimitBytes = 40 * mib
const mostUnsent = 64

/**
 * Ends in a WHERE on the computer, so callers add their conditions with AND and can't reach
 * another computer's files.
 */
const select = 'SELECT id, name, size, mime, sha256 FROM cloud_attachments WHERE computer_id = ?'

/** The files of messages. One that no message has taken lasts a day; one that was sent stays, for its preview. */
export class Attachments {
  constructor(private readonly dependencies: RecordDependencies & { objects: ObjectStore }) {}

  /**
   * Can be repeated: the same upload id with the same bytes returns the first record, and with
   * other bytes it is refused.
   */
  upload(computerId: string, projectId: string, uploadId: string, { name, type, bytes }: UploadedFile): Attachment {
    const { database, objects, now } = this.dependencies
    if (bytes.length === 0 || bytes.length > attachmentLimitBytes) throw refusal('CLOUD_ATTACHMENT_SIZE_INVALID')
    // Comes before the lookup and the count, so expired files neither answer a retry nor fill the
    // limit.
    this.removeExpired()
    const digest = sha256(bytes)
    const known = database.find<Attachment>(`${select} AND upload_id = ?`, computerId, uploadId)
    if (known && known.sha256 !== digest) throw refusal('CLOUD_IDEMPOTENCY_CONFLICT')
    // Returning before the limit is checked lets a retry succeed even with 64 files waiting.
    if (known) return known
    if (database.all(`${select} AND operation_id IS NULL`, computerId).length >= mostUnsent) {
      throw refusal('CLOUD_ATTACHMENT_STAGING_LIMIT')
    }
    const id = newHexId()
    // A type with parameters, such as text/csv; charset=utf-8, doesn't match and is stored as the
    // general binary type.
    const mime = /^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : 'application/octet-stream'
    database.transaction(() => {
      objects.open(id, 1)
      objects.write(id, bytes)
      // Values go by column position, and the closing NULL is operation_id, which marks the file
      // as unsent.
      const sql = 'INSERT INTO cloud_attachments VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, NULL)'
      database.run(sql, id, computerId, projectId, uploadId, name, bytes.length, mime, digest, now())
    })
    return { id, name, size: bytes.length, mime, sha256: digest }
  }

  /** Gives the files to that operation's message, and to no other unless it is released. */
  take(computerId: string, projectId: string, ids: string[], operationId: string): Attachment[] {
    const { database, now } = this.dependencies
    const sql = `${select} AND project_id = ? AND id = ? AND operation_id IS NULL AND uploaded_at > ?`
    // Every file is found and the total checked before the first update, so a refusal leaves none
    // of them taken.
    const taken = ids.map(id => {
      // A file exactly a day old is refused here and deleted by removeExpired; the two comparisons
      // must stay opposites.
      const attachment = database.find<Attachment>(sql, computerId, projectId, id, now() - dayMs)
      if (!attachment) throw refusal('CLOUD_ATTACHMENT_EXPIRED')
      return attachment
    })
    if (taken.reduce((sum, { size }) => sum + size, 0) > messageLimitBytes)
      throw refusal('CLOUD_ATTACHMENT_SIZE_INVALID')
    for (const id of ids) database.run('UPDATE cloud_attachments SET operation_id = ? WHERE id = ?', operationId, id)
    return taken
  }

  /** The message wasn't sent, and its files are back in the composer. */
  release(computerId: string, operationId: string): void {
    // The upload time stays as it was, so a released file still has its day counted from the
    // upload.
    const sql = 'UPDATE cloud_attachments SET operation_id = NULL WHERE computer_id = ? AND operation_id = ?'
    this.dependencies.database.run(sql, computerId, operationId)
  }

  content(computerId: string, id: string): Reply {
    const { database, objects } = this.dependencies
    const attachment = database.find<Attachment>(`${select} AND id = ?`, computerId, id)
    if (!attachment) throw refusal('CLOUD_ATTACHMENT_NOT_FOUND')
    return chunked(attachment.mime, attachment.size, objects.read(id))
  }

  private removeExpired(): void {
    const { database, objects, now } = this.dependencies
    // Covers the unsent files of all computers. RETURNING hands back the ids of the deleted rows,
    // which are needed to remove their bytes.
    const sql = 'DELETE FROM cloud_attachments WHERE operation_id IS NULL AND uploaded_at <= ? RETURNING id'
    for (const { id } of database.all<{ id: string }>(sql, now() - dayMs)) objects.remove(id)
  }
}
