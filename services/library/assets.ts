/*
 * Keeps an account's files in folders: a database row describes an asset, and its bytes lie in the
 * object store under a name derived from the row's id. Adding a file checks the folder, inserts
 * the row, writes the object and reads the row back. Lookups filter by account, so another
 * account's asset or folder is refused as if it did not exist.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import { isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'

/**
 * AUTOINCREMENT keeps SQLite from giving a deleted asset's id to a new one. Object names are built
 * from these ids, so a new asset does not take over an old name.
 */
export const assetTables = `
  CREATE TABLE asset_folders (
    id INTEGER PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, name TEXT NOT NULL,
    parent_id INTEGER REFERENCES asset_folders);
  CREATE TABLE assets (
    id INTEGER PRIMARY KEY AUTOINCREMENT, account_id INTEGER NOT NULL REFERENCES accounts,
    folder_id INTEGER REFERENCES asset_folders, file_name TEXT NOT NULL, size_bytes INTEGER NOT NULL,
    updated_at TEXT NOT NULL);
  CREATE INDEX assets_by_folder ON assets (account_id, folder_id)`

interface Asset {
  id: number
  /** An asset lies in one folder here, so it is its own placement. */
  placement_id: number
  folder_id: number | null
  file_name: string
  size_bytes: number
  updated_at: string
}

const selectAssets = 'SELECT id, id AS placement_id, folder_id, file_name, size_bytes, updated_at FROM assets'
export const objectIdOf = (assetId: number) => `asset-${assetId}`

interface AssetsDependencies extends RecordDependencies {
  objects: ObjectStore
}

/** The resource library, which the application shares with the web platform. */
export class Assets {
  constructor(private readonly dependencies: AssetsDependencies) {}

  /** Folders are made on the web platform, so there is no route for this. */
  addFolder(accountId: number, name: string, parentId: number | null = null): number {
    return this.dependencies.database.insert(
      'INSERT INTO asset_folders VALUES (NULL, ?, ?, ?)',
      accountId,
      name,
      parentId,
    )
  }

  folders(accountId: number): { id: number; name: string; parent_id: number | null }[] {
    return this.dependencies.database.all(
      'SELECT id, name, parent_id FROM asset_folders WHERE account_id = ?',
      accountId,
    )
  }

  add(accountId: number, { name, bytes }: { name: string; bytes: Uint8Array }, folderId: number | null = null): Asset {
    const { database, objects, now } = this.dependencies
    // Comes before the insert, so a refused folder leaves neither a row nor an object behind.
    this.requireFolder(accountId, folderId)
    // The insert names no columns, so these values must keep the table's column order after the
    // id.
    const row = [accountId, folderId, name, bytes.length, isoTime(now())]
    const id = database.insert('INSERT INTO assets VALUES (NULL, ?, ?, ?, ?, ?)', ...row)
    objects.open(objectIdOf(id), 1)
    objects.write(objectIdOf(id), bytes)
    return this.read(accountId, id)
  }

  read(accountId: number, id: number): Asset {
    const asset = this.dependencies.database.find<Asset>(
      `${selectAssets} WHERE account_id = ? AND id = ?`,
      accountId,
      id,
    )
    if (!asset) throw new HttpRefusal(404, 'ASSET_NOT_FOUND', '资源不存在或无权限。')
    return asset
  }

  content(accountId: number, id: number): { sizeBytes: number; chunks: AsyncIterable<Buffer> } {
    // `read` is evaluated first and throws for an unknown or foreign id. The object's name carries
    // no account, so this is the check that guards the bytes.
    return { sizeBytes: this.read(accountId, id).size_bytes, chunks: this.dependencies.objects.read(objectIdOf(id)) }
  }

  page(accountId: number, folderId: number | null, page: number, pageSize: number) {
    const { database } = this.dependencies
    this.requireFolder(accountId, folderId)
    // `IS` also works for null: `folder_id = NULL` would match no row, while `folder_id IS NULL`
    // finds the assets outside any folder.
    const inFolder = 'WHERE account_id = ? AND folder_id IS ?'
    // Pages count from 1: page 3 with 50 to a page gives LIMIT 50 OFFSET 100.
    const range = [pageSize, (page - 1) * pageSize]
    return {
      items: database.all<Asset>(
        `${selectAssets} ${inFolder} ORDER BY id LIMIT ? OFFSET ?`,
        accountId,
        folderId,
        ...range,
      ),
      total: database.figure(`SELECT count(*) FROM assets ${inFolder}`, accountId, folderId),
      page,
    }
  }

  /** Of all folders together. */
  flatPage(accountId: number, page: number, pageSize: number) {
    const { database } = this.dependencies
    const sql = `${selectAssets} WHERE account_id = ? ORDER BY id LIMIT ? OFFSET ?`
    return {
      items: database.all<Asset>(sql, accountId, pageSize, (page - 1) * pageSize),
      total: database.figure('SELECT count(*) FROM assets WHERE account_id = ?', accountId),
    }
  }

  /**
   * Null means outside any folder and passes without a query. An unknown folder and another
   * account's folder give the same 404, which does not reveal that the latter exists.
   */
  private requireFolder(accountId: number, folderId: number | null): void {
    if (folderId === null || this.folders(accountId).some(({ id }) => id === folderId)) return
    throw new HttpRefusal(404, 'ASSET_FOLDER_NOT_FOUND', '目录不存在或无权限。')
  }
}
