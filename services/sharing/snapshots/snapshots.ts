/*
 * Stores snapshots in one SQLite table, with the plan and the content as JSON text in the row. A
 * snapshot with its content starts as `active`, while one with a plan starts as `preparing` and
 * gets its items through `step`, one a call. Reading goes through `read`, which refuses unknown
 * and revoked ids, and `readOwn` adds the checks of owner and kind. `step` changes the object it
 * was given and then saves it, so callers read a snapshot first and pass it on.
 */
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'
import { isStepDue } from '../steps.ts'
import { type Content, emptyContent } from './content.ts'

export type SnapshotKind = 'agent_text' | 'agent_record' | 'direct_record' | 'local_files' | 'library_objects'

export interface Snapshot<Item = unknown> {
  id: string
  ownerId: number
  kind: SnapshotKind
  status: 'preparing' | 'active' | 'revoked'
  title: string
  note: string
  content: Content
  /** What is still to be copied or uploaded into it, and what has been. */
  plan: Item[]
  doneCount: number
  createdAt: number
}

/**
 * Holds either `content` or `plan`; `create` tells the two apart by whether there is a `plan` key.
 */
type NewSnapshot = Pick<Snapshot, 'kind' | 'title' | 'note'> & ({ content: Partial<Content> } | { plan: unknown[] })

type Row = Omit<Snapshot, 'content' | 'plan'> & { content: string; plan: string }

export const snapshotTables = `
  CREATE TABLE share_snapshots (
    id TEXT PRIMARY KEY, owner_id INTEGER NOT NULL REFERENCES accounts, kind TEXT NOT NULL, status TEXT NOT NULL,
    title TEXT NOT NULL, note TEXT NOT NULL, done_count INTEGER NOT NULL, created_at INTEGER NOT NULL,
    plan TEXT NOT NULL, content TEXT NOT NULL)`

/** A snapshot is a copy of what was chosen. It is filled while `preparing`, and never changes once it is `active`. */
export class Snapshots {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** Given its content it is active at once; given a plan, it is preparing. Returns its id. */
  create(ownerId: number, snapshot: NewSnapshot): string {
    const { database, now, noteEffect } = this.dependencies
    const { kind, title, note } = snapshot
    const id = newId('snapshot')
    const [status, plan, content] =
      'plan' in snapshot ? ['preparing', snapshot.plan, {}] : ['active', [], snapshot.content]
    // The values go in by position, so their order must match the columns of `snapshotTables`. The
    // literal 0 is `done_count`. Content is laid over `emptyContent()`, so parts that the caller
    // left out are still there.
    database.run(
      'INSERT INTO share_snapshots VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?, ?)',
      ...[id, ownerId, kind, status, title, note, now()],
      ...[JSON.stringify(plan), JSON.stringify({ ...emptyContent(), ...content })],
    )
    noteEffect({ name: 'share-snapshot.created', accountId: ownerId, detail: id })
    return id
  }

  /** Refuses one that was revoked. */
  read<Item>(id: string): Snapshot<Item> {
    const row = this.dependencies.database.find<Row>(
      `SELECT id, owner_id AS ownerId, kind, status, title, note, content, plan, done_count AS doneCount,
         created_at AS createdAt
       FROM share_snapshots WHERE id = ?`,
      id,
    )
    if (!row) throw refusal('SNAPSHOT_NOT_FOUND')
    // Must come before the parsing below, because `revoke` leaves `{}` as the content, which lacks
    // the parts that a reader expects.
    if (row.status === 'revoked') throw refusal('SNAPSHOT_REVOKED')
    return { ...row, content: JSON.parse(row.content), plan: JSON.parse(row.plan) }
  }

  readOwn<Item>(ownerId: number, id: string, kind?: SnapshotKind): Snapshot<Item> {
    const snapshot = this.read<Item>(id)
    // Another owner's snapshot, or one of another kind, gets the same refusal as an unknown id.
    if (snapshot.ownerId !== ownerId || (kind && snapshot.kind !== kind)) throw refusal('SNAPSHOT_NOT_FOUND')
    return snapshot
  }

  save({ id, status, doneCount, plan, content }: Snapshot): void {
    const sql = 'UPDATE share_snapshots SET status = ?, done_count = ?, plan = ?, content = ? WHERE id = ?'
    this.dependencies.database.run(sql, status, doneCount, JSON.stringify(plan), JSON.stringify(content), id)
  }

  /** Lets `copy` add the next item of the plan to the content. The last one makes the snapshot active. */
  step<Item>(snapshot: Snapshot<Item>, expectedIndex: number, copy: (item: Item, content: Content) => void): Snapshot {
    const item = snapshot.plan[snapshot.doneCount]
    // With 3 items done, index 3 copies the fourth, index 2 is a repeat and returns the snapshot
    // unchanged, and index 4 throws. The item is undefined once the whole plan is done.
    if (!isStepDue(expectedIndex, snapshot.doneCount) || item === undefined) return snapshot
    // If this throws, nothing is saved and the stored count stays, so the same index is still due.
    copy(item, snapshot.content)
    snapshot.doneCount += 1
    if (snapshot.doneCount === snapshot.plan.length) snapshot.status = 'active'
    this.save(snapshot)
    return snapshot
  }

  revoke(ownerId: number, id: string): void {
    // The row stays, so that `read` can tell revoked from unknown, but what was copied is wiped
    // from it. Revoking twice succeeds, as the row still matches.
    const sql = `UPDATE share_snapshots SET status = 'revoked', plan = '[]', content = '{}' WHERE id = ? AND owner_id = ?`
    if (!this.dependencies.database.run(sql, id, ownerId)) throw refusal('SNAPSHOT_NOT_FOUND')
  }
}

export function preparationJson({ id, status, plan, doneCount }: Snapshot) {
  return { snapshot_id: id, status, total: plan.length, next_index: doneCount }
}
