import type { Caller } from '../http/call.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { QaRuns } from '../qa/qa-runs.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newSecret, sha256 } from '../store/tokens.ts'
import type { Accounts } from './accounts.ts'

export interface Session extends Caller {
  tokenHash: string
}

export const sessionTables = `
  CREATE TABLE sessions (
    token_hash TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts)`

interface SessionsDependencies extends RecordDependencies {
  accounts: Accounts
  qaRuns: QaRuns
}

export class Sessions {
  constructor(private readonly dependencies: SessionsDependencies) {}

  /** Returns the bearer token, which is not kept. */
  open(accountId: number): string {
    const token = newBearerToken(this.dependencies.qaRuns.tokenClaims(accountId))
    this.dependencies.database.run('INSERT INTO sessions VALUES (?, ?)', sha256(token), accountId)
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
    await this.dependencies.wakeups.until(() => !this.find(session.tokenHash) || ready(), limits)
    if (!this.find(session.tokenHash)) throw sessionInvalid()
  }

  end({ tokenHash }: Session): void {
    this.dependencies.database.run('DELETE FROM sessions WHERE token_hash = ?', tokenHash)
    this.dependencies.wakeups.wakeAll()
  }

  endAll(accountId: number, except?: Session): void {
    const sql = 'DELETE FROM sessions WHERE account_id = ? AND token_hash != ?'
    this.dependencies.database.run(sql, accountId, except?.tokenHash ?? '')
    this.dependencies.wakeups.wakeAll()
  }

  private find(tokenHash: string): Session | undefined {
    const accountId = this.dependencies.database.figure(
      'SELECT account_id FROM sessions WHERE token_hash = ?',
      tokenHash,
    )
    return accountId && !this.dependencies.accounts.isDisabled(accountId) ? { accountId, tokenHash } : undefined
  }
}

/** In the form of a JSON Web Token. Its last part is a secret, not a signature: sessions are found by hash. */
function newBearerToken(claims: object): string {
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url')
  return `${encode({ typ: 'JWT' })}.${encode(claims)}.${newSecret()}`
}

function sessionInvalid(): HttpRefusal {
  return new HttpRefusal(401, 'SESSION_INVALID', '登录已失效，请重新登录。')
}
