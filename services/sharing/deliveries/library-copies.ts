/*
 * Copies a received share into its reader's own drive and papers, one item for each call.
 * Beginning stores a row with the number of items; each step then reopens the share, copies the
 * next item and saves the progress, so the work can go on after an interruption. The list of
 * completed items serves as the position, as the lookup for parent folders and as the source of
 * files to link to papers. Folders and files therefore have to come before papers.
 */
import { plainName } from '../../collaboration/files/file-kinds.ts'
import type { Drive } from '../../drive/drive.ts'
import { refusal as driveRefusal } from '../../drive/refusals.ts'
import type { Papers } from '../../literature/papers.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import { totalBytesOf } from '../limits.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from '../snapshots/artifacts.ts'
import type { SharedEntry, SharedPaper } from '../snapshots/content.ts'
import { nameOf, parentOf, portableName } from '../snapshots/share-paths.ts'
import { isStepDue } from '../steps.ts'
import { fileOf, type OpenedShare, type ReceivedShares, requirePermission } from './received-shares.ts'

/** What one step has made: a node of the drive, or a paper. */
interface Copied {
  /**
   * `path` is set for folders and files, `artifact_id` for files alone. A paper has neither.
   */
  id: string
  path?: string
  artifact_id?: string
}

/**
 * The length of `completed` is the index of the next item. `total` is fixed at the start, and
 * `folderId` stays null until the first folder or file is copied.
 */
interface LibraryCopy {
  id: string
  accountId: number
  deliveryId: string
  nestedPath: string
  status: 'preparing' | 'completed' | 'cancelled'
  total: number
  folderId: string | null
  completed: Copied[]
}

export const libraryCopyTables = `
  CREATE TABLE library_copies (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts,
    delivery_id TEXT NOT NULL REFERENCES share_deliveries, nested_path TEXT NOT NULL, total INTEGER NOT NULL,
    status TEXT NOT NULL, folder_id TEXT, completed TEXT NOT NULL)`

interface LibraryCopiesDependencies extends RecordDependencies {
  receivedShares: ReceivedShares
  artifacts: Artifacts
  drive: Drive
  papers: Papers
}

/** Saves a received share into its reader's drive and literature, one item a step. */
export class LibraryCopies {
  constructor(private readonly dependencies: LibraryCopiesDependencies) {}

  /** Copies nothing yet. Returns its id. */
  begin(accountId: number, deliveryId: string, nestedPath: string): string {
    const { database, drive, noteEffect } = this.dependencies
    const { entries, literatures, files } = this.open({ accountId, deliveryId, nestedPath }).snapshot.content
    // Checks the whole size up front, so that a copy that can't fit is refused before its first
    // step. Nothing is reserved here.
    if (totalBytesOf(files) > drive.quota.availableBytes(accountId)) throw driveRefusal('CLOUD_QUOTA_EXCEEDED')
    const id = newId('library_copy')
    const row = [id, accountId, deliveryId, nestedPath, entries.length + literatures.length]
    database.run(`INSERT INTO library_copies VALUES (?, ?, ?, ?, ?, 'preparing', NULL, '[]')`, ...row)
    noteEffect({ name: 'library-copy.created', accountId, detail: id })
    return id
  }

  read(accountId: number, id: string): LibraryCopy {
    const row = this.dependencies.database.find<Omit<LibraryCopy, 'completed'> & { completed: string }>(
      `SELECT id, account_id AS accountId, delivery_id AS deliveryId, nested_path AS nestedPath, status, total,
         folder_id AS folderId, completed
       FROM library_copies WHERE id = ? AND account_id = ?`,
      id,
      accountId,
    )
    // The query also matches the account, so another account's copy looks like an unknown one.
    if (!row) throw refusal('LIBRARY_COPY_NOT_FOUND')
    return { ...row, completed: JSON.parse(row.completed) }
  }

  step(accountId: number, id: string, expectedIndex: number): LibraryCopy {
    const copy = this.read(accountId, id)
    // A step that isn't due, or a copy that has ended, changes nothing and returns the present
    // state. A client that lost a reply can learn from it where to go on.
    if (!isStepDue(expectedIndex, copy.completed.length) || copy.status !== 'preparing') return copy
    // Opened anew at each step, so a share that is revoked or expires midway stops the rest of the
    // copy.
    const share = this.open(copy)
    const { entries, literatures } = share.snapshot.content
    // With 3 entries and 2 papers, index 2 is the last entry and index 3 the first paper. By then
    // all files that a paper may link to are in `completed`.
    const item = [...entries, ...literatures][expectedIndex]
    if (!item) return copy
    return this.dependencies.database.transaction(() => {
      // Entries have a path and papers don't, which tells them apart. `copyEntry` may set
      // `copy.folderId`, so it must run before the spread below takes the fields to save.
      copy.completed.push('path' in item ? this.copyEntry(copy, share, item) : this.copyPaper(copy, item))
      return this.save({ ...copy, status: copy.completed.length === copy.total ? 'completed' : 'preparing' })
    })
  }

  /** What was copied stays. */
  cancel(accountId: number, id: string): LibraryCopy {
    const copy = this.read(accountId, id)
    // A copy that has already completed or been cancelled keeps its status.
    return copy.status === 'preparing' ? this.save({ ...copy, status: 'cancelled' }) : copy
  }

  private open(copy: Pick<LibraryCopy, 'accountId' | 'deliveryId' | 'nestedPath'>): OpenedShare {
    const share = this.dependencies.receivedShares.open(copy.accountId, copy.deliveryId, copy.nestedPath)
    return requirePermission(share, 'save_copy')
  }

  /** A share of one folder is saved as that folder; anything else goes into a folder named after its title. */
  private copyEntry(copy: LibraryCopy, share: OpenedShare, entry: SharedEntry): Copied {
    const { drive, artifacts } = this.dependencies
    const { accountId, completed } = copy
    const { title, content } = share.snapshot
    const { path } = entry
    // The added slashes compare whole path segments. For the folder `data`, both `data` and
    // `data/a.csv` match, while `data-old` doesn't and makes this false. When true, the folder
    // itself becomes the top one, without a wrapper around it.
    if (entry.kind === 'directory' && content.entries.every(other => `${other.path}/`.startsWith(`${path}/`))) {
      copy.folderId = this.addFolder(accountId, null, path)
      return { id: copy.folderId, path }
    }
    // Created for the first entry that needs it. Later steps find it in the saved row and reuse
    // it.
    copy.folderId ??= this.addFolder(accountId, null, portableName(title))
    // The parent is found by its path among the items already copied, so a folder must be listed
    // before its contents. For `data/raw/x.csv` it is the node copied for `data/raw`; without a
    // match the item lands in the top folder.
    const parentId = completed.find(done => done.path === parentOf(path))?.id ?? copy.folderId
    if (entry.kind === 'directory') return { id: this.addFolder(accountId, parentId, nameOf(path)), path }
    const { name, bytes } = artifacts.read(fileOf(share, entry.artifact_id))
    const { id } = drive.uploads.saveFile(accountId, { name: plainName(name), bytes, parentId })
    return { id, path, artifact_id: entry.artifact_id }
  }

  private addFolder(accountId: number, parentId: string | null, wanted: string): string {
    const { folders, uploads } = this.dependencies.drive
    // The wanted name may be taken in that parent, so the one `freeName` returns is used.
    return folders.create(accountId, { parentId, name: uploads.freeName({ parentId, ownerId: accountId }, wanted) }).id
  }

  /**
   * The shared paper's own id and artifact ids are left out of the new paper's fields, since they
   * mean nothing in the reader's library.
   */
  private copyPaper({ accountId, completed }: LibraryCopy, { id: _, artifact_ids, ...fields }: SharedPaper): Copied {
    const { papers } = this.dependencies
    const id = papers.create(accountId, fields)
    // Matches the paper's artifacts to the drive files made by earlier steps. An artifact saved
    // under two paths gives two links.
    const files = completed.filter(({ artifact_id = '' }) => artifact_ids.includes(artifact_id))
    for (const file of files) papers.files.link(accountId, id, file.id)
    return { id }
  }

  private save(copy: LibraryCopy): LibraryCopy {
    // The other columns don't change after the insert, so they aren't written.
    const sql = 'UPDATE library_copies SET status = ?, folder_id = ?, completed = ? WHERE id = ?'
    this.dependencies.database.run(sql, copy.status, copy.folderId, JSON.stringify(copy.completed), copy.id)
    return copy
  }
}

/**
 * `next_index` is the value that the client sends back as `expected_index` for its next step.
 */
export function copyJson({ id, deliveryId, status, total, completed, folderId }: LibraryCopy) {
  const next_index = completed.length
  return { copy_id: id, delivery_id: deliveryId, status, total, next_index, completed, folder_id: folderId }
}
