/*
 * Lets staff create campaign codes and lets accounts claim them in two steps. A preview looks the
 * typed code up, checks that it can be claimed and issues a token bound to it. The claim takes the
 * code from that token, checks it again, grants the reward and stores a receipt. Receipts then
 * serve as the record of who has claimed what: they answer repeated previews, enforce one claim
 * for each campaign and fill the history.
 */
import type { Accounts } from '../account/accounts.ts'
import { dayMs, minuteMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import type { Switches } from '../switches.ts'
import { drawSymbols } from './code-symbols.ts'
import { type HistoryPage, type PageQuery, receiptPage } from './history-page.ts'
import type { PreviewTokens } from './preview-tokens.ts'
import { rewardRefusal } from './refusals.ts'
import type { Reward, Rewards } from './rewards.ts'

export interface NewCode {
  /** The campaign. Of the codes that share a name, a user may claim one. */
  name: string
  reward: Reward
  /** How many users may claim it. */
  remaining: number
  /**
   * Times are in milliseconds. The start is inclusive and the end exclusive.
   */
  startsAt?: number
  endsAt?: number
  /** Accounts that are older don't qualify. */
  registeredSince?: number
}

/**
 * A stored code has no optional fields, because add fills in what the staff left out.
 */
interface ActivityCode extends Required<NewCode> {
  code: string
}

const codeLength = 24
const usualLifetimeMs = 365 * dayMs
/**
 * Ten misses within the ten minutes below block an account's next lookup, even one with a correct
 * code.
 */
const mostMisses = 10
const missesCountMs = 10 * minuteMs
/**
 * Shared by the receipt lookup and the history. The account id has to be the first value bound
 * after it.
 */
const ownClaims = 'FROM code_claims WHERE account_id = ?'

/**
 * A claim copies the campaign's name from its code, so that the limit of one for each campaign can
 * be checked in code_claims alone. The receipt is kept as JSON, as it was when the reward was
 * granted.
 */
export const activityCodeTables = `
  CREATE TABLE activity_codes (
    code TEXT PRIMARY KEY, name TEXT NOT NULL, reward TEXT NOT NULL, remaining INTEGER NOT NULL CHECK (remaining >= 0),
    starts_at INTEGER NOT NULL, ends_at INTEGER NOT NULL, registered_since INTEGER NOT NULL);
  CREATE TABLE code_claims (
    account_id INTEGER NOT NULL REFERENCES accounts, operation_id TEXT NOT NULL,
    code TEXT NOT NULL REFERENCES activity_codes, campaign TEXT NOT NULL, receipt TEXT NOT NULL,
    created_at INTEGER NOT NULL, PRIMARY KEY (account_id, operation_id));
  CREATE TABLE code_misses (account_id INTEGER NOT NULL REFERENCES accounts, tried_at INTEGER NOT NULL)`

interface ActivityCodesDependencies extends RecordDependencies {
  accounts: Accounts
  rewards: Rewards
  previewTokens: PreviewTokens
  switches: Switches
}

/** The codes that the staff hand out for a campaign, and who has claimed them. */
export class ActivityCodes {
  constructor(private readonly dependencies: ActivityCodesDependencies) {}

  /** Returns the code, in groups of four. */
  add({ name, reward, remaining, startsAt = 0, endsAt, registeredSince = 0 }: NewCode): string {
    const { database, now } = this.dependencies
    const code = grouped(drawSymbols(codeLength))
    const row = [
      code,
      name,
      JSON.stringify(reward),
      remaining,
      startsAt,
      endsAt ?? now() + usualLifetimeMs,
      registeredSince,
    ]
    database.run('INSERT INTO activity_codes VALUES (?, ?, ?, ?, ?, ?, ?)', ...row)
    return code
  }

  list(): ActivityCode[] {
    return this.select('ORDER BY rowid')
  }

  /**
   * Nothing is granted or reserved here. The number left may run out between the preview and the
   * claim.
   */
  preview(accountId: number, typed: string) {
    const { rewards, previewTokens } = this.dependencies
    this.requireOpen()
    // Case, spaces and hyphens don't matter: "abcd efgh" becomes ABCDEFGH and then ABCD-EFGH,
    // which is the form the table holds.
    const found = this.lookUp(accountId, grouped(typed.toUpperCase().replaceAll(/[\s-]/g, '')))
    const { name, code } = found
    // This comes before the check for claimability, so that an account which has claimed the code
    // still sees its receipt once the code has expired or run out.
    const receipt = this.findReceipt(accountId, 'code', code)
    if (receipt) return { name, reward: receipt.reward, already_claimed: true, receipt }
    this.requireClaimable(accountId, found)
    const reward = rewards.preview(accountId, found.reward)
    const preview_token = previewTokens.issue(accountId, { subject: code, terms: '' })
    return { name, reward, already_claimed: false, preview_token }
  }

  /** Returns the receipt. */
  claim(accountId: number, { operation_id, preview_token }: { operation_id: string; preview_token: string }): object {
    const { database, rewards, previewTokens, noteEffect, now } = this.dependencies
    this.requireOpen()
    // The code comes from the token and not from the request, so the claim can't name another one
    // than was previewed. A spent, expired or foreign token is refused here.
    const [found] = this.select('WHERE code = ?', previewTokens.requireUnspent(accountId, preview_token).subject)
    if (!found) throw rewardRefusal('ACTIVITY_CODE_INVALID')
    // Time has passed since the preview. An account may also hold several unspent tokens for one
    // code, and the campaign check stops the second.
    this.requireClaimable(accountId, found)

    const { name, code } = found
    // The source carries the operation id, which ties a granted membership to its claim.
    const receipt = { name, reward: rewards.grant(accountId, found.reward, { name, source: `claim:${operation_id}` }) }
    previewTokens.spend(preview_token)
    // The count was at least 1 in the check above. The table's CHECK refuses a value below zero.
    database.run('UPDATE activity_codes SET remaining = remaining - 1 WHERE code = ?', code)
    const row = [accountId, operation_id, code, name, JSON.stringify(receipt), now()]
    database.run('INSERT INTO code_claims VALUES (?, ?, ?, ?, ?, ?)', ...row)
    noteEffect({ name: 'activity-code.claimed', accountId, detail: name })
    return receipt
  }

  readReceipt(accountId: number, operationId: string): object {
    const receipt = this.findReceipt(accountId, 'operation_id', operationId)
    if (!receipt) throw rewardRefusal('REWARD_OPERATION_NOT_FOUND')
    return receipt
  }

  history(accountId: number, page: PageQuery): HistoryPage {
    return receiptPage(this.dependencies.database, page, ownClaims, accountId)
  }

  private requireOpen(): void {
    const { switches } = this.dependencies
    if (switches.isSet('activity-rewards-off')) throw rewardRefusal('ACTIVITY_REWARDS_NOT_ENABLED')
    if (switches.isSet('activity-codes-paused')) throw rewardRefusal('ACTIVITY_CODES_PAUSED')
  }

  /** Misses are counted, so that codes can't be guessed. */
  private lookUp(accountId: number, code: string): ActivityCode {
    const { database, now } = this.dependencies
    // Old misses of all accounts are cleared first, so the count below covers the last ten
    // minutes. A miss exactly ten minutes old is gone.
    database.run('DELETE FROM code_misses WHERE tried_at <= ?', now() - missesCountMs)
    if (database.figure('SELECT count(*) FROM code_misses WHERE account_id = ?', accountId) >= mostMisses) {
      throw rewardRefusal('ACTIVITY_CODE_RATE_LIMITED')
    }
    const [found] = this.select('WHERE code = ?', code)
    if (found) return found
    // The row has to outlast the refusal that follows, or the count would never rise. Lookups
    // refused for their rate aren't added, so they don't prolong the wait.
    database.run('INSERT INTO code_misses VALUES (?, ?)', accountId, now())
    throw rewardRefusal('ACTIVITY_CODE_INVALID')
  }

  /**
   * The first reason that applies is the one reported. An account that has claimed a sibling code
   * therefore hears of its own limit, even if this code has run out as well.
   */
  private requireClaimable(accountId: number, code: ActivityCode): void {
    const { accounts, now } = this.dependencies
    if (now() < code.startsAt) throw rewardRefusal('ACTIVITY_CODE_NOT_STARTED')
    if (now() >= code.endsAt) throw rewardRefusal('ACTIVITY_CODE_EXPIRED')
    if (accounts.registeredAt(accountId) < code.registeredSince) throw rewardRefusal('ACTIVITY_CODE_INELIGIBLE')
    if (this.findReceipt(accountId, 'campaign', code.name)) throw rewardRefusal('ACTIVITY_CODE_USER_LIMIT')
    if (code.remaining < 1) throw rewardRefusal('ACTIVITY_CODE_EXHAUSTED')
  }

  private findReceipt(
    accountId: number,
    column: 'operation_id' | 'code' | 'campaign',
    value: string,
  ): { reward: object } | undefined {
    // The column goes into the SQL as text, which its union type confines to three names. The
    // value is bound.
    const sql = `SELECT receipt ${ownClaims} AND ${column} = ?`
    const row = this.dependencies.database.find<{ receipt: string }>(sql, accountId, value)
    return row && JSON.parse(row.receipt)
  }

  /**
   * The aliases turn the column names into the fields of ActivityCode, and the reward is parsed
   * from its JSON. The clause is inserted as it stands, so values belong in the parameters.
   */
  private select(clause: string, ...values: string[]): ActivityCode[] {
    const sql = `
      SELECT code, name, reward, remaining, starts_at AS startsAt, ends_at AS endsAt, registered_since AS registeredSince
      FROM activity_codes ${clause}`
    return this.dependencies.database
      .all<Omit<ActivityCode, 'reward'> & { reward: string }>(sql, ...values)
      .map(row => ({ ...row, reward: JSON.parse(row.reward) }))
  }
}

function grouped(symbols: string): string {
  // The lookahead asks for one more symbol, so no hyphen ends up at the end. A code of 24 symbols
  // gets five hyphens and is 29 characters long.
  return symbols.replaceAll(/.{4}(?=.)/g, '$&-')
}
