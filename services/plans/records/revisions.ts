import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { sha256 } from '../../store/tokens.ts'

/** Counts the changes of all that an account's plans page shows. */
export class Revisions {
  constructor(private readonly dependencies: RecordDependencies) {}

  of(accountId: number): number {
    return this.dependencies.database.figure('SELECT revision FROM plan_revisions WHERE account_id = ?', accountId)
  }

  raise(accountId: number): void {
    const sql = 'INSERT INTO plan_revisions VALUES (?, 1, NULL) ON CONFLICT DO UPDATE SET revision = revision + 1'
    this.dependencies.database.run(sql, accountId)
    this.dependencies.wakeups.wakeAll()
  }

  /** A computer goes offline by saying nothing, so its change is noticed when somebody looks. */
  noteTargets(accountId: number, targets: object[]): void {
    const sql = `
      INSERT INTO plan_revisions VALUES (?, 1, ?) ON CONFLICT DO UPDATE
      SET revision = revision + 1, targets_hash = excluded.targets_hash WHERE targets_hash IS NOT excluded.targets_hash`
    this.dependencies.database.run(sql, accountId, sha256(JSON.stringify(targets)))
  }
}
