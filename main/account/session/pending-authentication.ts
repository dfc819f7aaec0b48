import type { Clock } from '../../../lib/pure/clock.ts'

const lifetimeMs = 300_000

/**
 * A token that the service has issued and whose profile hasn't been read yet. It is held for a while, so that a
 * sign-in that broke off at this point can be finished without the password.
 */
export class PendingAuthentication {
  private readonly expiresAt: number
  private readonly timer: NodeJS.Timeout

  constructor(
    readonly token: string,
    private readonly clock: Clock,
    onExpiry: () => void,
  ) {
    this.expiresAt = clock.now() + lifetimeMs
    this.timer = setTimeout(onExpiry, lifetimeMs).unref()
  }

  /** Timers stand still while the computer sleeps, so this may be true before `onExpiry` is called. */
  get hasExpired(): boolean {
    return this.expiresAt <= this.clock.now()
  }

  discard(): void {
    clearTimeout(this.timer)
  }
}
