/*
 * Stores memberships as periods and works out from them, at each question, which plan is in force.
 * Nothing marks a period as finished: a row counts while its end lies after the time asked about.
 * The schedule functions compute new periods and this class writes them. The tier, storage limit
 * and profile share one lookup, so they change together when a period ends.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { freeStorageBytes, plans, type Tier } from './plans.ts'
import { type Grant, type Period, periodAfter, withPurchase } from './schedule.ts'

/**
 * Shared by the read and the delete of a purchase, so that both cover the same rows. The end is
 * exclusive: a period that ends at 1000 is over at 1000.
 */
const notEnded = 'FROM membership_periods WHERE account_id = ? AND ends_at > ?'

export const membershipTables = `
  CREATE TABLE membership_periods (
    account_id INTEGER NOT NULL REFERENCES accounts, tier TEXT NOT NULL,
    starts_at INTEGER NOT NULL, ends_at INTEGER NOT NULL, source TEXT NOT NULL);
  CREATE INDEX membership_periods_by_end ON membership_periods (account_id, ends_at)`

/** Which plan an account has, and which follow it. */
export class Memberships {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** The period in force and those that follow it. */
  periodsAhead(accountId: number, at = this.dependencies.now()): Period[] {
    const sql = `SELECT tier, starts_at AS startsAt, ends_at AS endsAt, source ${notEnded} ORDER BY ends_at`
    return this.dependencies.database.all(sql, accountId, at)
  }

  /** A gift of one month, in place of all that the account had. */
  setTier(accountId: number, tier: Tier | null): void {
    // The old rows must go first, or the gift would be placed behind them. With a null tier the
    // account is left without a membership.
    this.dependencies.database.run('DELETE FROM membership_periods WHERE account_id = ?', accountId)
    if (tier) this.addReward(accountId, { tier, months: 1, source: 'gift' })
  }

  /**
   * A purchase can cut the current period short and move later ones back, so all that haven't
   * ended are replaced. The read and the delete need the same `at`, or rows would be lost or
   * doubled.
   */
  addPurchase(accountId: number, grant: Grant, at: number): void {
    const periods = withPurchase(this.periodsAhead(accountId, at), grant, at)
    this.dependencies.database.run(`DELETE ${notEnded}`, accountId, at)
    for (const period of periods) this.insert(accountId, period)
  }

  /**
   * Leaves the present periods as they are, even for a higher tier: a plus month given during lite
   * waits until lite ends.
   */
  addReward(accountId: number, grant: Grant): void {
    this.insert(accountId, periodAfter(this.periodsAhead(accountId), grant, this.dependencies.now()))
  }

  findTier(accountId: number): Tier | undefined {
    return this.periodsAhead(accountId)[0]?.tier
  }

  requireTier(accountId: number): Tier {
    const tier = this.findTier(accountId)
    if (!tier) throw new HttpRefusal(403, 'SUBSCRIPTION_REQUIRED', '当前账号没有可用会员。')
    return tier
  }

  storageLimitBytes(accountId: number): number {
    const tier = this.findTier(accountId)
    return tier ? plans[tier].storageBytes : freeStorageBytes
  }

  profileFields(accountId: number) {
    const tier = this.findTier(accountId)
    const active = tier ? { tier_rank: plans[tier].rank, display_name: plans[tier].name } : null
    return { billing_epoch: 'subscription_v2', membership_tier: tier ?? 'free', subscription: { active } }
  }

  private insert(accountId: number, { tier, startsAt, endsAt, source }: Period): void {
    const sql = 'INSERT INTO membership_periods VALUES (?, ?, ?, ?, ?)'
    this.dependencies.database.run(sql, accountId, tier, startsAt, endsAt, source)
  }
}
