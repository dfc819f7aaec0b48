/*
 * Keeps an account's collections and tags in one table, told apart by `kind`, and ties them to
 * papers through `paper_labels`. Deleting and assigning first pass `requireAll`, which compares
 * the ids with the account's own labels of that kind. The check comes before the writes, so a
 * refused call changes nothing.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'

/**
 * These values are stored in the `kind` column and also form route paths, so renaming one affects
 * both saved rows and URLs.
 */
export const labelKinds = ['collections', 'tags'] as const
export type LabelKind = (typeof labelKinds)[number]

export interface Label {
  id: string
  name: string
}

/** Collections and tags, which differ in nothing but their name. */
export class Labels {
  constructor(private readonly dependencies: RecordDependencies) {}

  list(accountId: number, kind: LabelKind): Label[] {
    const sql = 'SELECT id, name FROM labels WHERE account_id = ? AND kind = ? ORDER BY rowid'
    return this.dependencies.database.all(sql, accountId, kind)
  }

  ofPaper(paperId: string, kind: LabelKind): Label[] {
    const sql = 'SELECT id, name FROM labels JOIN paper_labels ON label_id = id WHERE paper_id = ? AND kind = ?'
    return this.dependencies.database.all(`${sql} ORDER BY labels.rowid`, paperId, kind)
  }

  create(accountId: number, kind: LabelKind, name: string): Label {
    const id = newHexId()
    // A row that breaks a uniqueness rule is skipped instead of raising an error, and the falsy
    // result leads to the 409.
    if (this.dependencies.database.run('INSERT OR IGNORE INTO labels VALUES (?, ?, ?, ?)', id, accountId, kind, name)) {
      return { id, name }
    }
    throw new HttpRefusal(409, 'LITERATURE_NAME_EXISTS', '此名称已存在。')
  }

  delete(accountId: number, kind: LabelKind, id: string): void {
    // The delete below filters by id alone, so this check is what confines it to the account's own
    // label of this kind.
    this.requireAll(accountId, kind, [id])
    this.dependencies.database.run('DELETE FROM labels WHERE id = ?', id)
  }

  /** Replaces all labels of a paper. */
  assign(accountId: number, paperId: string, ids: Record<LabelKind, string[]>): void {
    const { database } = this.dependencies
    // Both kinds are checked before the old links are deleted. A tag's id sent among the
    // collections fails here too.
    for (const kind of labelKinds) this.requireAll(accountId, kind, ids[kind])
    database.run('DELETE FROM paper_labels WHERE paper_id = ?', paperId)
    // The set drops repeated ids, so ['a', 'a'] inserts one row.
    for (const id of new Set(Object.values(ids).flat()))
      database.run('INSERT INTO paper_labels VALUES (?, ?)', paperId, id)
  }

  private requireAll(accountId: number, kind: LabelKind, ids: string[]): void {
    // An empty list passes, which lets `assign` clear a paper's labels.
    const known = new Set(this.list(accountId, kind).map(({ id }) => id))
    if (!ids.every(id => known.has(id))) throw new HttpRefusal(404, 'LITERATURE_LABEL_NOT_FOUND', '分类或标签不存在。')
  }
}
