import { HttpRefusal } from '../http/http-refusal.ts'
import { dayMs, hourMs, isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { freeStorageBytes, plans, type Tier } from './plans.ts'

const windows = [
  { kind: '5h', lengthMs: 5 * hourMs, code: 'QUOTA_5H_EXCEEDED', message: '五小时额度已用完' },
  { kind: 'week', lengthMs: 7 * dayMs, code: 'QUOTA_WEEK_EXCEEDED', message: '周额度已用完' },
] as const

type UsageWindow = (typeof windows)[number]

export const membershipTables = `
  CREATE TABLE memberships (account_id INTEGER PRIMARY KEY REFERENCES accounts, tier TEXT);
  CREATE TABLE usage (
    account_id INTEGER NOT NULL REFERENCES accounts, used_at INTEGER NOT NULL, tokens INTEGER NOT NULL);
  CREATE INDEX usage_by_time ON usage (account_id, used_at)`

/** Who may use the model, and how many tokens they have used in the last five hours and the last week. */
export class Memberships {
  constructor(private readonly dependencies: RecordDependencies) {}

  setTier(accountId: number, tier: Tier | null): void {
    this.dependencies.database.run('INSERT OR REPLACE INTO memberships VALUES (?, ?)', accountId, tier)
  }

  charge(accountId: number, tokens: number, usedAt = this.dependencies.now()): void {
    this.dependencies.database.run('INSERT INTO usage VALUES (?, ?, ?)', accountId, usedAt, tokens)
  }

  /** Charges all that one window allows. The week is charged a day back, so that the five hours stay free. */
  useUp(accountId: number, kind: UsageWindow['kind']): void {
    const { tokens } = plans[this.requireTier(accountId)]
    this.charge(accountId, tokens[kind], this.dependencies.now() - (kind === 'week' ? dayMs : 0))
  }

  profileFields(accountId: number) {
    const tier = this.findTier(accountId)
    const active = tier && { tier_rank: plans[tier].rank, display_name: plans[tier].name }
    return { billing_epoch: 'subscription_v2', membership_tier: tier ?? 'free', subscription: { active } }
  }

  storageLimitBytes(accountId: number): number {
    const tier = this.findTier(accountId)
    return tier ? plans[tier].storageBytes : freeStorageBytes
  }

  usageWindows(accountId: number) {
    const tier = this.findTier(accountId)
    return tier ? Object.fromEntries(windows.map(window => [window.kind, this.usage(accountId, tier, window)])) : {}
  }

  requireTier(accountId: number): Tier {
    const tier = this.findTier(accountId)
    if (!tier) throw new HttpRefusal(403, 'SUBSCRIPTION_REQUIRED', '当前账号没有可用会员。')
    return tier
  }

  requireQuota(accountId: number): void {
    const tier = this.requireTier(accountId)
    const usedUp = windows
      .map(window => ({ ...window, ...this.usage(accountId, tier, window) }))
      .filter(({ used, limit }) => used >= limit)
    const [first] = usedUp
    if (!first) return
    const quota_windows = usedUp.map(({ kind, code, reset_at }) => ({ kind, code, reset_at }))
    // No Retry-After: with one, the client would wait and ask again instead of telling the user.
    throw new HttpRefusal(429, first.code, first.message, { detail: { reset_at: first.reset_at, quota_windows } })
  }

  private findTier(accountId: number): Tier | null {
    const sql = 'SELECT tier FROM memberships WHERE account_id = ?'
    return this.dependencies.database.find<{ tier: Tier | null }>(sql, accountId)?.tier ?? null
  }

  private usage(accountId: number, tier: Tier, { kind, lengthMs }: UsageWindow) {
    const { database, now } = this.dependencies
    const inWindow = 'FROM usage WHERE account_id = ? AND used_at > ?'
    const oldest = database.figure(`SELECT min(used_at) ${inWindow}`, accountId, now() - lengthMs)
    return {
      limit: plans[tier].tokens[kind],
      used: database.figure(`SELECT sum(tokens) ${inWindow}`, accountId, now() - lengthMs),
      reset_at: oldest ? isoTime(oldest + lengthMs) : null,
    }
  }
}
