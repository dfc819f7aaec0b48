/*
 * Keeps one avatar row per account, with either a companion's id or the type and bytes of an
 * upload. `choose` and `upload` both replace the row through `store`, and `picture` makes an image
 * of it. The other readers leave out the bytes.
 */
import { join } from 'node:path'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { sha256 } from '../store/tokens.ts'
import { drawSquare, type Picture, requireTrueType } from './pictures.ts'

/**
 * A null `companionId` marks an upload; `picture` relies on this to know that `bytes` is there.
 */
type StoredAvatar = { companionId: string; type: null; bytes: null } | ({ companionId: null } & Picture)

const companionEdgePixels = 256

export const avatarTables = `
  CREATE TABLE avatars (
    account_id INTEGER PRIMARY KEY REFERENCES accounts, revision TEXT NOT NULL,
    companion_id TEXT, type TEXT, bytes BLOB)`

interface AvatarsDependencies extends RecordDependencies {
  companionFolder: string
}

/** Each account's avatar: one of the built-in companions, or an uploaded picture. */
export class Avatars {
  constructor(private readonly dependencies: AvatarsDependencies) {}

  choose(accountId: number, companionId: string): void {
    // Hashes the id and not the drawing, so the revision stays the same if the SVG file changes.
    this.store(accountId, sha256(companionId), { companionId, type: null, bytes: null })
  }

  upload(accountId: number, { type, bytes }: Picture): void {
    // Throws before `store`, so a refused upload leaves the former avatar in place.
    requireTrueType({ type, bytes })
    this.store(accountId, sha256(bytes), { companionId: null, type, bytes })
  }

  /** A hash that changes with the picture. */
  findRevision(accountId: number): string | undefined {
    return this.findSummary(accountId)?.revision
  }

  profileFields(accountId: number) {
    const summary = this.findSummary(accountId)
    // A companion fills both fields, an upload only the path, and an account without an avatar
    // neither.
    return { avatar_id: summary?.companionId ?? null, avatar_path: summary ? '/api/auth/avatar' : null }
  }

  async picture(accountId: number, edge?: number): Promise<Picture> {
    const sql = 'SELECT companion_id AS companionId, type, bytes FROM avatars WHERE account_id = ?'
    const avatar = this.dependencies.database.find<StoredAvatar>(sql, accountId)
    if (!avatar) throw new HttpRefusal(404, 'AVATAR_NOT_SET', '尚未设置头像。')
    // Without `edge` an upload goes out as it was stored, in its own type and shape.
    if (avatar.companionId === null) return edge ? drawSquare(avatar.bytes, edge) : avatar
    return drawSquare(join(this.dependencies.companionFolder, `${avatar.companionId}.svg`), edge ?? companionEdgePixels)
  }

  private findSummary(accountId: number): { revision: string; companionId: string | null } | undefined {
    const sql = 'SELECT revision, companion_id AS companionId FROM avatars WHERE account_id = ?'
    return this.dependencies.database.find(sql, accountId)
  }

  private store(accountId: number, revision: string, { companionId, type, bytes }: StoredAvatar): void {
    // Replaces the whole row, so nothing of the former kind of avatar stays behind.
    const sql = 'INSERT OR REPLACE INTO avatars VALUES (?, ?, ?, ?, ?)'
    this.dependencies.database.run(sql, accountId, revision, companionId, type, bytes)
    // Must follow the write, so that a woken request finds the new row.
    this.dependencies.wakeups.wakeAll()
  }
}
