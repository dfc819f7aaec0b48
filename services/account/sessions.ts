import type { Ground } from '../ground.ts'
import type { Caller } from '../http/call.ts'
import { Refusal } from '../http/refusal.ts'
import { newSecret, sha256 } from '../store/tokens.ts'
import type { Accounts } from './accounts.ts'

export interface Session extends Caller {
  tokenHash: string
}

export class Sessions {
  constructor(
    private readonly ground: Ground,
    private readonly accounts: Accounts,
  ) {
    ground.database.define(`
      CREATE TABLE IF NOT EXISTS sessions (
        token_hash TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts)`)
  }

  /** Answers the bearer token, which is not kept. */
  open(accountId: number): string {
    const token = newSecret()
    this.ground.database.run('INSERT INTO sessions VALUES (?, ?)', sha256(token), accountId)
    return token
  }

  /** A route's `caller`. This is the only source of a 401, on which the client deletes its credential. */
  readonly required = (token: string | undefined): Session => {
    const session = token === undefined ? undefined : this.find(sha256(token))
    if (!session) throw sessionInvalid()
    return session
  }

  readonly optional = (token: string | undefined): Session | undefined =>
    token === undefined ? undefined : this.required(token)

  /** Holds a request until `ready` holds or the time is over. A session that ends meanwhile learns it at once. */
  async hold(session: Session, ready: () => boolean, limits: { signal: AbortSignal; waitMs: number }): Promise<void> {
    await this.ground.wakeups.until(() => !this.find(session.tokenHash) || ready(), limits)
    if (!this.find(session.tokenHash)) throw sessionInvalid()
  }

  end({ tokenHash }: Session): void {
    this.ground.database.run('DELETE FROM sessions WHERE token_hash = ?', tokenHash)
    this.ground.wakeups.wakeAll()
  }

  endAll(accountId: number, except?: Session): void {
    const sql = 'DELETE FROM sessions WHERE account_id = ? AND token_hash != ?'
    this.ground.database.run(sql, accountId, except?.tokenHash ?? '')
    this.ground.wakeups.wakeAll()
  }

  private find(tokenHash: string): Session | undefined {
    const accountId = this.ground.database.figure('SELECT account_id FROM sessions WHERE token_hash = ?', tokenHash)
    return accountId && !this.accounts.isDisabled(accountId) ? { accountId, tokenHash } : undefined
  }
}

function sessionInvalid(): Refusal {
  return new Refusal(401, 'SESSION_INVALID', '登录已失效，请重新登录。')
}
