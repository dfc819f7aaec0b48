/*
 * Ties a confirmation to the preview it follows. issue stores what was previewed under the hash of
 * a new token, requireUnspent gives it back to the same account, and spend marks it used. A caller
 * has to check before it spends, since spend itself checks nothing.
 */
import { minuteMs } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newSecret, sha256 } from '../store/tokens.ts'
import { rewardRefusal } from './refusals.ts'

export interface Previewed {
  /** The item or the code. */
  subject: string
  /** All that the user was shown and that can change before they confirm. */
  terms: string
}

const lifetimeMs = 10 * minuteMs

export const previewTokenTables = `
  CREATE TABLE reward_previews (
    token_hash TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts,
    subject TEXT NOT NULL, terms TEXT NOT NULL, expires_at INTEGER NOT NULL, spent INTEGER NOT NULL)`

/** A token stands for one preview by one account. It expires, and serves one operation. */
export class PreviewTokens {
  constructor(private readonly dependencies: RecordDependencies) {}

  issue(accountId: number, { subject, terms }: Previewed): string {
    const { database, now } = this.dependencies
    // The table gets just the hash, so the token can't be read back later.
    const token = newSecret()
    const row = [sha256(token), accountId, subject, terms, now() + lifetimeMs]
    database.run('INSERT INTO reward_previews VALUES (?, ?, ?, ?, ?, 0)', ...row)
    return token
  }

  requireUnspent(accountId: number, token: string): Previewed {
    const { database, now } = this.dependencies
    const preview = database.find<Previewed & { expiresAt: number; spent: number }>(
      'SELECT subject, terms, expires_at AS expiresAt, spent FROM reward_previews WHERE token_hash = ? AND account_id = ?',
      sha256(token),
      accountId,
    )
    // Checked before the expiry, so a used token is reported as a conflict however old it is.
    if (preview?.spent) throw rewardRefusal('REWARD_OPERATION_CONFLICT')
    // An unknown token, another account's and an expired one get the same answer. At exactly ten
    // minutes a token has expired.
    if (!preview || preview.expiresAt <= now()) throw rewardRefusal('POINTS_PREVIEW_EXPIRED')
    return preview
  }

  spend(token: string): void {
    this.dependencies.database.run('UPDATE reward_previews SET spent = 1 WHERE token_hash = ?', sha256(token))
  }
}
