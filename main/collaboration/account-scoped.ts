import { Fence } from '../../common/fence.ts'

export interface CacheAccount {
  readonly generation: number
  accountKey(): string
  findAccountKey(): string | undefined
}

export interface AccountScope {
  owner: string
  revision: number
  /** Fails once the account has changed or the cache was closed. */
  fence: Fence
  /** The close of the one before, which may still be writing to the same folder. */
  predecessorClosed: Promise<void>
}

/** Holds one cache for the account that is signed in. Another account or revision gets a new one. */
export class AccountScoped<Cache extends { close(): Promise<void> }> {
  private held: { cache: Cache; fence: Fence } | undefined
  private closes = 0
  private closed: Promise<void> = Promise.resolve()

  constructor(
    private readonly account: CacheAccount,
    private readonly open: (scope: AccountScope) => Cache,
    private readonly changedMessage?: string,
  ) {}

  current(): Cache {
    if (this.held?.fence.holds) return this.held.cache
    const { account } = this
    const owner = account.accountKey()
    const predecessorClosed = this.close()
    const marks = () => [this.closes, account.generation, account.findAccountKey()]
    const fence = new Fence(marks, 'SESSION_CHANGED', this.changedMessage)
    this.held = { fence, cache: this.open({ owner, revision: account.generation, fence, predecessorClosed }) }
    return this.held.cache
  }

  /** Nothing before the first use, and after a close. */
  find(): Cache | undefined {
    return this.held?.cache
  }

  close(): Promise<void> {
    this.closes++
    if (this.held) this.closed = this.held.cache.close()
    this.held = undefined
    return this.closed
  }
}
