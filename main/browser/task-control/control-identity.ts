/** One stretch of one account's being signed in. */
export interface ControlScope {
  /** Empty while nobody is signed in. */
  accountKey: string
  /** The window repeats it, so that a request about an earlier overview is known as such. */
  identity: string
  /** To be run after every wait. */
  check(): void
}

interface ControlIdentityDependencies {
  /** Throws while nobody is signed in. */
  accountKey(): string
  accountRevision(): number
  newId(): string
  /** Whatever was kept for the scope before is void. */
  renewed(): void
}

/** Gives each account, and each of its revisions, a scope of its own. */
export class ControlIdentity {
  private last: { scope: ControlScope; revision: number } | undefined
  private isClosed = false

  constructor(private readonly dependencies: ControlIdentityDependencies) {}

  current(): ControlScope {
    const accountKey = this.readAccountKey()
    const revision = this.dependencies.accountRevision()
    if (this.last?.scope.accountKey === accountKey && this.last.revision === revision) return this.last.scope
    const scope: ControlScope = {
      accountKey,
      identity: this.dependencies.newId(),
      check: () => {
        if (this.isClosed || !accountKey || this.current() !== scope) throw new Error('OWNER_MISMATCH')
      },
    }
    this.last = { scope, revision }
    this.dependencies.renewed()
    return scope
  }

  close(): void {
    this.isClosed = true
  }

  private readAccountKey(): string {
    try {
      return this.dependencies.accountKey()
    } catch {
      return ''
    }
  }
}
