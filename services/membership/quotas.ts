/*
 * Counts the tokens that an account uses in a five-hour and a weekly window, and compares them
 * with the limits of its plan. A row for each account and kind holds the count, the reset time and
 * a revision. Nothing clears a row when its time comes: reads pass over it, and the next charge
 * overwrites it. Limits are looked up at each question, so a change of plan also applies to
 * windows already open.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { dayMs, hourMs, isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Memberships } from './memberships.ts'
import { plans, type QuotaKind } from './plans.ts'

const windows = {
  '5h': { lengthMs: 5 * hourMs, code: 'QUOTA_5H_EXCEEDED', message: '五小时额度已用完' },
  week: { lengthMs: 7 * dayMs, code: 'QUOTA_WEEK_EXCEEDED', message: '周额度已用完' },
}
/**
 * The order shows in the result of `usage`, and decides which refusal comes first when both
 * windows are used up.
 */
const kinds: QuotaKind[] = ['5h', 'week']

interface OpenWindow {
  used: number
  resetsAt: number
  /** Grows with every change, also from one window to the next. */
  revision: number
}

export const quotaTables = `
  CREATE TABLE quota_windows (
    account_id INTEGER NOT NULL REFERENCES accounts, kind TEXT NOT NULL,
    used INTEGER NOT NULL, resets_at INTEGER NOT NULL, revision INTEGER NOT NULL, PRIMARY KEY (account_id, kind))`

interface QuotasDependencies extends RecordDependencies {
  memberships: Memberships
}

/** The tokens used in each of an account's two windows. A window opens at first use and keeps its reset time. */
export class Quotas {
  constructor(private readonly dependencies: QuotasDependencies) {}

  /**
   * Doesn't look at the limit, so the count may go past it. With a `usedAt` of two days ago, the
   * five-hour window is already over while the weekly one is still open.
   */
  charge(accountId: number, tokens: number, usedAt = this.dependencies.now()): void {
    for (const kind of kinds) this.add(accountId, kind, tokens, usedAt)
  }

  /** Charges all that one window allows, and leaves the other alone. */
  useUp(accountId: number, kind: QuotaKind): void {
    const { memberships, now } = this.dependencies
    this.add(accountId, kind, plans[memberships.requireTier(accountId)].tokens[kind], now())
  }

  refill(accountId: number, kind: QuotaKind): void {
    // The higher revision makes an earlier preview of this window stale. An account without a row
    // stays without one.
    const sql = 'UPDATE quota_windows SET used = 0, revision = revision + 1 WHERE account_id = ? AND kind = ?'
    this.dependencies.database.run(sql, accountId, kind)
  }

  /**
   * The reset time is exclusive, so exactly five hours after its first use a window is no longer
   * found.
   */
  findOpen(accountId: number, kind: QuotaKind, at = this.dependencies.now()): OpenWindow | undefined {
    return this.dependencies.database.find(
      `SELECT used, resets_at AS resetsAt, revision FROM quota_windows
       WHERE account_id = ? AND kind = ? AND resets_at > ?`,
      accountId,
      kind,
      at,
    )
  }

  /** None without a membership. */
  usage(accountId: number) {
    const tier = this.dependencies.memberships.findTier(accountId)
    if (!tier) return []
    return kinds.map(kind => {
      const open = this.findOpen(accountId, kind)
      return {
        kind,
        limit: plans[tier].tokens[kind],
        used: open?.used ?? 0,
        reset_at: open ? isoTime(open.resetsAt) : null,
      }
    })
  }

  /**
   * Reaching the limit exactly is enough to be refused. An account without a membership has no
   * usage entries and passes here; `requireTier` is what refuses it.
   */
  requireQuota(accountId: number): void {
    const usedUp = this.usage(accountId)
      .filter(({ used, limit }) => used >= limit)
      .map(({ kind, reset_at }) => ({ kind, code: windows[kind].code, reset_at }))
    const [first] = usedUp
    if (!first) return
    const detail = { reset_at: first.reset_at, quota_windows: usedUp }
    // No Retry-After: with one, the client would wait and ask again instead of telling the user.
    throw new HttpRefusal(429, first.code, windows[first.kind].message, { detail })
  }

  private add(accountId: number, kind: QuotaKind, tokens: number, at: number): void {
    // An open window keeps its reset time. First use at 10:00 sets the five-hour reset to 15:00,
    // and a charge at 14:00 adds to the count but leaves 15:00 as it is.
    const { used, resetsAt } = this.findOpen(accountId, kind, at) ?? { used: 0, resetsAt: at + windows[kind].lengthMs }
    this.dependencies.database.run(
      `INSERT INTO quota_windows VALUES (?, ?, ?, ?, 1) ON CONFLICT DO UPDATE
       SET used = excluded.used, resets_at = excluded.resets_at, revision = revision + 1`,
      accountId,
      kind,
      used + tokens,
      resetsAt,
    )
  }
}
