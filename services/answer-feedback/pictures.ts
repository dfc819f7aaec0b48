/*
 * Keeps each screenshot as a row in `feedback_pictures` and a file named by the row's id. An
 * upload expires after a day unless a ticket claims it through `keepForGood`, which clears the
 * expiry. Lapsed rows and their files go only when another upload runs, so `require` checks the
 * clock itself before a picture is read or kept.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { UploadedFile } from '../http/body.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { dayMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId, sha256 } from '../store/tokens.ts'

interface Picture {
  id: string
  type: string
  digest: string
  /** Null once a ticket holds it. */
  expiresAt: number | null
}

const selectPicture = 'SELECT id, type, digest, expires_at AS expiresAt FROM feedback_pictures WHERE account_id = ?'

export const pictureTables = `
  CREATE TABLE feedback_pictures (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, upload_id TEXT NOT NULL,
    type TEXT NOT NULL, digest TEXT NOT NULL, expires_at INTEGER, UNIQUE (account_id, upload_id))`

/** Screenshots wait a day for the ticket that they belong to. */
export class Pictures {
  private readonly folder: string

  constructor(private readonly dependencies: RecordDependencies & { dataFolder: string }) {
    this.folder = join(dependencies.dataFolder, 'feedback-pictures')
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
  }

  /** A repeat gets the same picture, with a new day to wait. */
  upload(accountId: number, uploadId: string, { type, bytes }: UploadedFile): { id: string; expiresAt: number } {
    const { database, now } = this.dependencies
    // Runs before the lookup, so an upload id whose picture has lapsed starts afresh, with a new
    // id and even with other bytes.
    this.removeExpired()
    const digest = sha256(bytes)
    const known = database.find<Picture>(`${selectPicture} AND upload_id = ?`, accountId, uploadId)
    if (known && known.digest !== digest) {
      throw new HttpRefusal(409, 'OPERATION_PAYLOAD_CONFLICT', '此上传标识已用于另一张图片。')
    }
    const id = known?.id ?? newHexId()
    const expiresAt = now() + dayMs
    if (!known) writeFileSync(join(this.folder, id), bytes, { mode: 0o600 })
    // A repeat runs into the unique pair of account and upload id and only moves the expiry. The
    // `WHERE` leaves a picture that a ticket holds at null, or it would lapse after all.
    database.run(
      `INSERT INTO feedback_pictures VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET expires_at = excluded.expires_at WHERE expires_at IS NOT NULL`,
      ...[id, accountId, uploadId, type, digest, expiresAt],
    )
    return { id, expiresAt }
  }

  read(accountId: number, id: string): { type: string; bytes: Buffer } {
    return { type: this.require(accountId, id).type, bytes: readFileSync(join(this.folder, id)) }
  }

  /** All of them or none. */
  keepForGood(accountId: number, ids: string[]): void {
    // Checks every id before the first update, so that one lapsed picture throws while the others
    // are still unchanged.
    for (const id of ids) this.require(accountId, id)
    for (const id of ids)
      this.dependencies.database.run('UPDATE feedback_pictures SET expires_at = NULL WHERE id = ?', id)
  }

  private removeExpired(): void {
    const { database, now } = this.dependencies
    // A picture lapses at the very moment of `expires_at`, which agrees with the strict `>` in
    // `require`.
    const sql = 'DELETE FROM feedback_pictures WHERE expires_at <= ? RETURNING id'
    for (const { id } of database.all<{ id: string }>(sql, now())) rmSync(join(this.folder, id), { force: true })
  }

  private require(accountId: number, id: string): Picture {
    const { database, now } = this.dependencies
    const picture = database.find<Picture>(`${selectPicture} AND id = ?`, accountId, id)
    if (picture && (picture.expiresAt === null || picture.expiresAt > now())) return picture
    throw new HttpRefusal(404, 'ATTACHMENT_UNAVAILABLE', '反馈图片已失效。')
  }
}
