import type { RecordDependencies } from './store/record-dependencies.ts'

/** What the maker's staff can switch off, and what can go wrong at the payment provider. None is set at first. */
export type SwitchName =
  | 'payment-provider-down'
  | 'payment-notices-lost'
  | 'referrals-off'
  | 'points-off'
  | 'redemptions-paused'
  | 'activity-rewards-off'
  | 'activity-codes-paused'
  | 'answer-feedback-off'
  | 'plans-off'
  | 'plans-read-only'
  | 'plan-dispatch-off'
  | 'plan-migration-off'

export const switchTables = 'CREATE TABLE switches (name TEXT PRIMARY KEY)'

export class Switches {
  constructor(private readonly dependencies: RecordDependencies) {}

  set(name: SwitchName): void {
    this.dependencies.database.run('INSERT OR IGNORE INTO switches VALUES (?)', name)
  }

  clear(name: SwitchName): void {
    this.dependencies.database.run('DELETE FROM switches WHERE name = ?', name)
  }

  isSet(name: SwitchName): boolean {
    return this.dependencies.database.figure('SELECT count(*) FROM switches WHERE name = ?', name) > 0
  }
}
