/*
 * Gives accounts a personal invitation code and pays points when somebody registers with one.
 * requireInviter turns a code into the inviter's account, and record then stores the invitation
 * and books the points for both sides if the campaign is open and its limits leave room. The
 * status written at that moment is final here: the limits count credited rows, and the history
 * derives its points from them.
 */
import { dayMs, isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Switches } from '../switches.ts'
import { drawSymbols } from './code-symbols.ts'
import type { HistoryPage, PageQuery } from './history-page.ts'
import type { Points } from './points.ts'
import { rewardRefusal } from './refusals.ts'

/**
 * The history reads these amounts too, so a change also alters what past invitations show. The
 * ledger keeps what was booked.
 */
const invitationRule = { inviter_points: 200, invitee_points: 100, daily_limit: 5, total_limit: 50 }
const codeLength = 8

export const referralTables = `
  CREATE TABLE referral_codes (account_id INTEGER PRIMARY KEY REFERENCES accounts, code TEXT NOT NULL UNIQUE);
  CREATE TABLE invitations (
    invitee_id INTEGER PRIMARY KEY REFERENCES accounts, inviter_id INTEGER NOT NULL REFERENCES accounts,
    status TEXT NOT NULL, created_at INTEGER NOT NULL);
  CREATE INDEX invitations_by_inviter ON invitations (inviter_id)`

interface ReferralsDependencies extends RecordDependencies {
  points: Points
  switches: Switches
}

/** Personal invitation codes, and the points that a registration with one earns both sides. */
export class Referrals {
  constructor(private readonly dependencies: ReferralsDependencies) {}

  /** The open campaign. */
  findRule(): typeof invitationRule | undefined {
    // Either switch closes the campaign, since invitations pay in points.
    const { switches } = this.dependencies
    return switches.isSet('referrals-off') || switches.isSet('points-off') ? undefined : invitationRule
  }

  findCode(accountId: number): string | undefined {
    const sql = 'SELECT code FROM referral_codes WHERE account_id = ?'
    return this.dependencies.database.find<{ code: string }>(sql, accountId)?.code
  }

  /** An account keeps the code that it has. */
  issueCode(accountId: number): string {
    const { database, points } = this.dependencies
    if (!points.isEligible(accountId)) throw rewardRefusal('POINTS_ACCOUNT_INELIGIBLE')
    // The insert is ignored in two cases. If the account has a code, that one is found below. If
    // the drawn code is taken, nothing is found and another is drawn.
    database.run('INSERT OR IGNORE INTO referral_codes VALUES (?, ?)', accountId, drawSymbols(codeLength))
    // The code that was drawn may be somebody else's.
    return this.findCode(accountId) ?? this.issueCode(accountId)
  }

  requireInviter(code: string): number {
    const { database, points } = this.dependencies
    const inviterId = database.figure('SELECT account_id FROM referral_codes WHERE code = ?', code)
    // An unknown code and one of an excluded account get the same refusal.
    if (!inviterId || !points.isEligible(inviterId)) throw rewardRefusal('REFERRAL_CODE_INVALID')
    return inviterId
  }

  /** Beyond the campaign's limits the invitation is recorded, and earns nothing. */
  record(inviterId: number, inviteeId: number, at = this.dependencies.now()): void {
    const { database, points } = this.dependencies
    const rule = this.findRule()
    const creditedSince = (since: number) =>
      database.figure(
        "SELECT count(*) FROM invitations WHERE inviter_id = ? AND status = 'credited' AND created_at > ?",
        inviterId,
        since,
      )
    // The counts are taken before the new row goes in. With five credited in the past day, 5 < 5
    // fails and the sixth earns nothing. One made exactly a day earlier no longer counts.
    // Invitations without reward use up neither limit.
    const earns = rule && creditedSince(at - dayMs) < rule.daily_limit && creditedSince(0) < rule.total_limit
    // This comes before the points. The primary key admits an invitee once, so a second invitation
    // fails here and nothing is booked for it.
    database.run(
      'INSERT INTO invitations VALUES (?, ?, ?, ?)',
      inviteeId,
      inviterId,
      earns ? 'credited' : 'no_reward',
      at,
    )
    // With no open campaign this returns as well, so rule is defined below.
    if (!earns) return
    points.book(inviterId, rule.inviter_points, '邀请好友', at)
    points.book(inviteeId, rule.invitee_points, '受邀注册', at)
  }

  history(accountId: number, { offset, limit }: PageQuery): HistoryPage {
    const { database } = this.dependencies
    // The OR has no parentheses, so a further condition would need them.
    const from = 'FROM invitations WHERE inviter_id = ? OR invitee_id = ?'
    const rows = database.all<{ inviteeId: number; status: string; at: number }>(
      `SELECT invitee_id AS inviteeId, status, created_at AS at ${from} ORDER BY invitee_id DESC LIMIT ? OFFSET ?`,
      accountId,
      accountId,
      limit,
      offset,
    )
    const items = rows.map(({ inviteeId, status, at }) => {
      // An account sees the invitations it sent and the one it accepted. The role also picks the
      // amount, through the key inviter_points or invitee_points.
      const role = inviteeId === accountId ? 'invitee' : 'inviter'
      const points = status === 'credited' ? invitationRule[`${role}_points`] : 0
      return { id: inviteeId, role, status, points, created_at: isoTime(at) }
    })
    return { items, total: database.figure(`SELECT count(*) ${from}`, accountId, accountId) }
  }
}
