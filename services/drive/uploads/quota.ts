import type { Memberships } from '../../membership/memberships.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'

interface QuotaDependencies extends RecordDependencies {
  memberships: Memberships
}

/** Running totals, so that an upload costs the same in a full drive as in an empty one. */
export class Quota {
  constructor(private readonly dependencies: QuotaDependencies) {}

  usage(ownerId: number) {
    const { database, memberships } = this.dependencies
    const sql = 'SELECT stored_bytes, reserved_bytes FROM drive_usage WHERE owner_id = ?'
    const used = database.find<{ stored_bytes: number; reserved_bytes: number }>(sql, ownerId)
    return { stored_bytes: 0, reserved_bytes: 0, ...used, limit_bytes: memberships.storageLimitBytes(ownerId) }
  }

  availableBytes(ownerId: number): number {
    const { limit_bytes, stored_bytes, reserved_bytes } = this.usage(ownerId)
    return Math.max(0, limit_bytes - stored_bytes - reserved_bytes)
  }

  reserve(ownerId: number, sizeBytes: number): void {
    if (sizeBytes > this.availableBytes(ownerId)) throw refusal('CLOUD_QUOTA_EXCEEDED')
    this.count(ownerId, { reserved: sizeBytes })
  }

  /** For tests: counts all but so many bytes as stored, without any file. A larger figure frees space again. */
  leaveFree(ownerId: number, freeBytes: number): void {
    this.count(ownerId, { stored: this.availableBytes(ownerId) - freeBytes })
  }

  count(ownerId: number, { stored = 0, reserved = 0 }): void {
    this.dependencies.database.run(
      `INSERT INTO drive_usage VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET
         stored_bytes = stored_bytes + excluded.stored_bytes, reserved_bytes = reserved_bytes + excluded.reserved_bytes`,
      ...[ownerId, stored, reserved],
    )
  }
}
