/*
 * Keeps uploaded files in a folder and their details in a table, joined by the attachment's id. An
 * upload is stored without a message, checked by requireUnsent when it is to be sent, and tied to
 * its message by bind. Deleting by message removes the rows, then the files and their previews.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { UploadedFile } from '../../http/body.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId, sha256 } from '../../store/tokens.ts'
import type { Member } from '../conversations/conversations.ts'
import { categoryOf, type FileCategory, mediaTypeOf, plainName } from './file-kinds.ts'

export interface Attachment {
  id: string
  name: string
  mediaType: string
  category: FileCategory
  sizeBytes: number
  sha256: string
}

/**
 * A null message_id marks a file that is not yet part of a message. The INSERT in store names no
 * columns, so their order here must match the values there.
 */
export const attachmentTables = `
  CREATE TABLE attachments (
    id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL REFERENCES conversations,
    sender_id INTEGER NOT NULL REFERENCES accounts, name TEXT NOT NULL, media_type TEXT NOT NULL,
    category TEXT NOT NULL, size_bytes INTEGER NOT NULL, sha256 TEXT NOT NULL,
    message_id TEXT REFERENCES messages, part_index INTEGER);
  CREATE INDEX attachments_by_message ON attachments (message_id);
  CREATE INDEX attachments_by_conversation ON attachments (conversation_id)`

interface AttachmentsDependencies extends RecordDependencies {
  dataFolder: string
}

/** The files of messages. On the disk they are named by their ids, never by what a sender has called them. */
export class Attachments {
  private readonly folder: string

  constructor(private readonly dependencies: AttachmentsDependencies) {
    this.folder = join(dependencies.dataFolder, 'attachments')
    // With recursive set, a folder that exists already is no error. The mode applies only when the
    // folder is created.
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
  }

  /** Nobody can read the file until a message of its sender has it. */
  store({ conversation, accountId }: Member, file: UploadedFile): Attachment {
    const id = newId('collab_file')
    const name = plainName(file.name)
    const mediaType = mediaTypeOf(file)
    const category = categoryOf(name, mediaType)
    const sizeBytes = file.bytes.length
    const digest = sha256(file.bytes)
    // The bytes are written before the row, so a failed write leaves no row that points to a
    // missing file.
    writeFileSync(this.pathOf({ id }), file.bytes, { mode: 0o600 })
    const row = [id, conversation.id, accountId, name, mediaType, category, sizeBytes, digest]
    // Eight values and two NULLs fill the ten columns; the NULLs are message_id and part_index,
    // which bind sets later.
    this.dependencies.database.run('INSERT INTO attachments VALUES (?, ?, ?, ?, ?, ?, ?, ?, NULL, NULL)', ...row)
    return { id, name, mediaType, category, sizeBytes, sha256: digest }
  }

  read(attachment: Attachment): UploadedFile {
    return { name: attachment.name, type: attachment.mediaType, bytes: readFileSync(this.pathOf(attachment)) }
  }

  /**
   * The file must have been uploaded by this account, for this conversation, and not be in a
   * message yet. Failing any of these gives the same 422 as an unknown id, so the refusal doesn't
   * tell which it was.
   */
  requireUnsent({ conversation, accountId }: Member, id: string): Attachment {
    const attachment = this.dependencies.database.find<Attachment>(
      `SELECT id, name, media_type AS mediaType, category, size_bytes AS sizeBytes, sha256 FROM attachments
       WHERE id = ? AND conversation_id = ? AND sender_id = ? AND message_id IS NULL`,
      id,
      conversation.id,
      accountId,
    )
    if (!attachment) throw new HttpRefusal(422, 'BINDING_INVALID', '附件已失效，请重新添加。')
    return attachment
  }

  bind({ id }: Attachment, messageId: string, partIndex: number): void {
    const sql = 'UPDATE attachments SET message_id = ?, part_index = ? WHERE id = ?'
    this.dependencies.database.run(sql, messageId, partIndex, id)
  }

  /**
   * Gives undefined both for an unknown id and for a file that is still unsent.
   */
  findMessageId(id: string): string | undefined {
    const sql = 'SELECT message_id AS messageId FROM attachments WHERE id = ? AND message_id IS NOT NULL'
    return this.dependencies.database.find<{ messageId: string }>(sql, id)?.messageId
  }

  deleteOf(messageId: string): void {
    // RETURNING hands back the ids of the deleted rows, which are needed to find the files
    // afterwards.
    const sql = 'DELETE FROM attachments WHERE message_id = ? RETURNING id'
    for (const attachment of this.dependencies.database.all<{ id: string }>(sql, messageId)) {
      rmSync(this.pathOf(attachment), { force: true })
      // Not every attachment need have a preview; force makes a missing file no error.
      rmSync(this.previewPathOf(attachment), { force: true })
    }
  }

  pathOf({ id }: { id: string }): string {
    return join(this.folder, id)
  }

  /**
   * The preview lies beside the file under the same id, so deleteOf can find it without a record
   * of its own.
   */
  previewPathOf({ id }: { id: string }): string {
    return join(this.folder, `${id}.preview`)
  }
}
