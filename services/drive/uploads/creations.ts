import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { sha256 } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'

/** What an operation made. A folder has no version. */
export interface Creation {
  nodeId: string
  versionId: string | null
}

/**
 * Remembers what each `operation_id` made. Unlike the stored answers of other routes, a repeat is told how that
 * stands now: which parts have arrived, whether it is complete, and with a fresh address.
 */
export class Creations {
  constructor(private readonly dependencies: RecordDependencies) {}

  find(accountId: number, operationId: string): (Creation & { fingerprint: string }) | undefined {
    return this.dependencies.database.find(
      `SELECT node_id AS nodeId, version_id AS versionId, fingerprint
       FROM drive_operations WHERE account_id = ? AND id = ?`,
      ...[accountId, operationId],
    )
  }

  /** A refused operation leaves no trace, so its id can be tried again. */
  once(accountId: number, operationId: string, request: unknown[], create: () => Creation): Creation {
    const { database } = this.dependencies
    const fingerprint = sha256(JSON.stringify(request))
    const known = this.find(accountId, operationId)
    if (known && known.fingerprint !== fingerprint) throw refusal('IDEMPOTENCY_CONFLICT')
    if (known) return known
    return database.transaction(() => {
      const made = create()
      const row = [accountId, operationId, fingerprint, made.nodeId, made.versionId]
      database.run('INSERT INTO drive_operations VALUES (?, ?, ?, ?, ?)', ...row)
      return made
    })
  }
}
