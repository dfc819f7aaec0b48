import { setMaxListeners } from 'node:events'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import type { AccountProfile } from './account-profile.ts'
import { sessionTexts } from './session-texts.ts'

const cachedCheckMs = 30_000

/**
 * All that is known under one account generation. A change of account starts a new one, so work that ends late can
 * only write into a session that nobody looks at any more.
 */
export class AccountSession {
  token: string | undefined
  profile: AccountProfile | undefined
  recoveryMessage = ''
  connectionRetryable = false
  readonly checking = new SingleFlight<void>()
  readonly recovering = new SingleFlight<void>()
  private verification: Cooldown | undefined
  private readonly controller = new AbortController()

  constructor(readonly generation: number) {
    // Every request in flight listens, and Node would take the eleventh for a leak.
    setMaxListeners(0, this.signal)
  }

  get signal(): AbortSignal {
    return this.controller.signal
  }

  get hasEnded(): boolean {
    return this.signal.aborted
  }

  get status(): 'signed-in' | 'recovery-needed' | 'signed-out' {
    if (this.profile) return 'signed-in'
    return this.recoveryMessage ? 'recovery-needed' : 'signed-out'
  }

  get wasVerifiedLately(): boolean {
    return this.profile !== undefined && this.verification?.isRunning === true
  }

  verify(token: string, profile: AccountProfile, clock: Clock): void {
    this.token = token
    this.profile = profile
    this.verification = new Cooldown(clock, cachedCheckMs)
    this.recoveryMessage = ''
    this.connectionRetryable = false
  }

  forget(): void {
    this.token = undefined
    this.profile = undefined
    this.recoveryMessage = ''
  }

  end(): void {
    this.controller.abort(new DesktopError('SESSION_CHANGED', sessionTexts.changed))
  }
}
