/*
 * Turns running time into units of quota and keeps a row of usage for each run of a computer. A
 * charge covers the seconds since the last one, takes them from the quota, and notes what the
 * quota can't cover on the computer as an advance, if the account allows that. The advance stays
 * there until repayAdvances takes it from quota that has come back.
 */
import type { BillingNotices } from '../billing/billing-notices.ts'
import type { Quotas } from '../membership/quotas.ts'
import { secondMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'
import { offers } from './offers.ts'
import { refusal } from './refusals.ts'
import type { Computer, Registry } from './registry.ts'

export interface MeterDependencies extends RecordDependencies {
  registry: Registry
  quotas: Quotas
  billingNotices: BillingNotices
}

interface Preferences {
  revision: number
  allow_advance: boolean
}

export const meterTables = `
  CREATE TABLE cloud_preferences (
    account_id INTEGER PRIMARY KEY REFERENCES accounts, revision INTEGER NOT NULL, allow_advance INTEGER NOT NULL);
  CREATE TABLE cloud_usage (
    id TEXT PRIMARY KEY, computer_id TEXT NOT NULL REFERENCES cloud_computers, epoch INTEGER NOT NULL,
    started_at INTEGER NOT NULL, seconds INTEGER NOT NULL, quota_units INTEGER NOT NULL, UNIQUE (computer_id, epoch))`

export const advanceLimitSeconds = 3600
const usagePageSize = 50

export const rateOf = ({ offerId }: Computer): number => offers[offerId].unitsPerSecond

/** Charges running time to the quota that the agent's conversations use as well. */
export class Meter {
  constructor(private readonly dependencies: MeterDependencies) {}

  /** What the tighter of the account's two windows still allows. */
  unitsLeft(accountId: number): number {
    const left = this.dependencies.quotas.usage(accountId).map(({ limit, used }) => limit - used)
    // With 300 and 50 units left in the two windows, the answer is 50. An overdrawn window counts
    // as 0, and so does an account without windows.
    return left.length > 0 ? Math.max(0, Math.min(...left)) : 0
  }

  /** Charges the whole seconds up to then: to the quota while that lasts, and the rest as an advance if one is allowed. */
  charge(computer: Computer, until: number): Computer {
    const { database, quotas, registry, billingNotices } = this.dependencies
    const { id, accountId, chargedUntil, name } = computer
    if (chargedUntil === null) return computer
    // After the clock was set back, the count goes on from the new time.
    if (until < chargedUntil) return registry.update(id, { chargedUntil: until })
    // Of 2,500 ms, two seconds are charged and chargedUntil moves on by 2,000 ms, so the other 500
    // ms count towards the next charge.
    const seconds = Math.floor((until - chargedUntil) / secondMs)
    // Rounded up, so that a remainder below one second's price is used up too: 50 units at 20 a
    // second pay for 3 seconds, which cost 60 and overdraw the quota by 10.
    const paid = Math.min(seconds, Math.ceil(this.unitsLeft(accountId) / rateOf(computer)))
    // Seconds beyond both the quota and the advance still count as running time in the usage, but
    // add no units.
    const advanced = Math.min(seconds - paid, this.advanceLeftSeconds(computer))
    return database.transaction(() => {
      if (paid > 0) quotas.charge(accountId, paid * rateOf(computer))
      // The notice goes out when an advance begins, not at each further charge. A repayment sets
      // the count to zero, so the next advance is announced again.
      if (advanced > 0 && computer.advanceSeconds === 0) {
        billingNotices.add(accountId, `额度已用完，「${name}」开始预支运行，最长一小时。`)
      }
      this.noteUsage(computer, chargedUntil, seconds, (paid + advanced) * rateOf(computer))
      const advanceSeconds = computer.advanceSeconds + advanced
      return registry.update(id, { chargedUntil: chargedUntil + seconds * secondMs, advanceSeconds })
    })
  }

  /** What was run in advance is taken from the first quota that comes back. */
  repayAdvances(accountId: number): void {
    const { database, quotas, registry } = this.dependencies
    for (const computer of registry.list(accountId)) {
      // The quota is read again for each computer, as the repayment before may have used it up. A
      // repayment isn't split: 100 seconds at 20 a second take 2,000 units, even if fewer are
      // left.
      if (computer.advanceSeconds === 0 || this.unitsLeft(accountId) === 0) continue
      database.transaction(() => {
        quotas.charge(accountId, computer.advanceSeconds * rateOf(computer))
        registry.update(computer.id, { advanceSeconds: 0 })
      })
    }
  }

  /** Returns why the computer may not run, if that is so. */
  findShortage(computer: Computer): 'quota' | 'advance' | undefined {
    if (this.unitsLeft(computer.accountId) > 0 || this.advanceLeftSeconds(computer) > 0) return undefined
    // A spent hour gives 'advance' even if the account has since disallowed advances.
    return computer.advanceSeconds >= advanceLimitSeconds ? 'advance' : 'quota'
  }

  preferences(accountId: number): Preferences {
    const sql = 'SELECT revision, allow_advance FROM cloud_preferences WHERE account_id = ?'
    const row = this.dependencies.database.find<{ revision: number; allow_advance: number }>(sql, accountId)
    return { revision: row?.revision ?? 0, allow_advance: row?.allow_advance === 1 }
  }

  setPreferences(accountId: number, { revision, allow_advance }: Preferences): void {
    // Each save raises the revision by one, so of two changes based on the same revision the
    // second is refused. An account without a row is at revision 0.
    if (revision !== this.preferences(accountId).revision) throw refusal('CLOUD_BILLING_STATE_CHANGED')
    const sql = 'INSERT OR REPLACE INTO cloud_preferences VALUES (?, ?, ?)'
    this.dependencies.database.run(sql, accountId, revision + 1, Number(allow_advance))
  }

  /** One item for each run, the newest first. */
  usage(accountId: number, before?: string) {
    const items = this.dependencies.database.all<{ id: string; seconds: number; quota_units: number }>(
      `SELECT run.id, computer_id, name, started_at, seconds, quota_units
       FROM cloud_usage run JOIN cloud_computers computer ON computer.id = computer_id
       WHERE account_id = ?1 AND (?2 IS NULL OR run.rowid < (SELECT rowid FROM cloud_usage WHERE id = ?2))
       ORDER BY run.rowid DESC LIMIT ?3`,
      ...[accountId, before ?? null, usagePageSize],
    )
    // A full page gives a cursor, so exactly 50 runs lead to one more page, which is empty.
    return { items, next_before: items[usagePageSize - 1]?.id ?? null }
  }

  private advanceLeftSeconds({ accountId, advanceSeconds }: Computer): number {
    return this.preferences(accountId).allow_advance ? advanceLimitSeconds - advanceSeconds : 0
  }

  private noteUsage({ id, epoch }: Computer, since: number, seconds: number, units: number): void {
    // Later charges in the same epoch add to the first row, which keeps its id and start.
    this.dependencies.database.run(
      `INSERT INTO cloud_usage VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (computer_id, epoch) DO UPDATE
       SET seconds = seconds + excluded.seconds, quota_units = quota_units + excluded.quota_units`,
      ...[newHexId(), id, epoch, Math.floor(since / secondMs), seconds, units],
    )
  }
}
