import type { SettledAccountState } from '../../../common/account/index.ts'
import type { ServiceEnvironment } from '../../../common/build.ts'
import { classifyErrorCode, DesktopError, hasCode, isTransientConnection } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { logEvent } from '../../core/index.ts'
import type { AnswerReader, ServiceCall, ServiceConnection } from '../http/service-connection.ts'
import { readProfile } from './account-profile.ts'
import { AccountSession } from './account-session.ts'
import { authFailure } from './auth-errors.ts'
import { type AuthTransport, isToken } from './auth-transport.ts'
import type { AccountCredentialStore } from './credential-store.ts'
import { PendingAuthentication } from './pending-authentication.ts'
import { sessionTexts, unfinishedSignInText } from './session-texts.ts'

interface AccountClientDependencies {
  store: AccountCredentialStore
  connection: ServiceConnection
  transport: AuthTransport
  service: ServiceEnvironment
  clock: Clock
  enterprise?: boolean
  localDevelopment?: boolean
}

interface SessionCheck {
  /** Passes without asking the service when it confirmed the session within the last 30 seconds. */
  allowCached?: boolean
}

const logoutTimeoutMs = 8000

/** Holds the user's session with the maker's services. `README.md` shows its states and what moves them. */
export class AccountClient {
  /** `disowned`: the service has ended the session. */
  readonly events = new Emitter<{ 'generation-changed': []; disowned: [] }>()
  private session = new AccountSession(0)
  private pending: PendingAuthentication | undefined
  private pendingRanOut = false
  private readonly secrets = new SerialQueue()

  constructor(private readonly dependencies: AccountClientDependencies) {}

  get generation(): number {
    return this.session.generation
  }

  /** The generation while somebody is signed in. */
  get signedInRevision(): number | undefined {
    return this.session.profile && this.generation
  }

  /** Aborted with `SESSION_CHANGED` when the generation changes. */
  get signal(): AbortSignal {
    return this.session.signal
  }

  /** For the few that can't go through `send`. It never leaves the main process but for the model gateway. */
  get token(): string | undefined {
    return this.pending?.token ?? this.session.token
  }

  state(): SettledAccountState {
    const { service, enterprise, localDevelopment = false } = this.dependencies
    const { environment } = service
    if (enterprise) return { status: 'signed-out', localOnly: true, environment, revision: 0 }
    const { status, generation, connectionRetryable, recoveryMessage, token, profile } = this.session
    return {
      status,
      environment,
      localDevelopment,
      revision: generation,
      ...(connectionRetryable && { connectionRetryable }),
      ...(this.pending && { pendingAuthentication: true }),
      ...(recoveryMessage && { message: recoveryMessage }),
      ...(token && { nickname: profile?.nickname ?? '' }),
    }
  }

  findAccountKey(): string | undefined {
    if (this.dependencies.enterprise) return 'enterprise-local'
    return this.isLocalDevelopment ? 'local-development' : this.session.profile?.key
  }

  accountKey(): string {
    const key = this.findAccountKey()
    if (!key) throw new DesktopError('LOGIN_REQUIRED', sessionTexts.loginRequired)
    return key
  }

  /** The token counts too: a session that the service has disowned loses it without a new generation. */
  fence(message = sessionTexts.changed): Fence {
    return new Fence(() => [this.generation, this.session.token], 'SESSION_CHANGED', message)
  }

  /** Sends with the session's token. The fence is asked before that and after every wait. */
  send<T>(fence: Fence, path: string, call: ServiceCall, read: AnswerReader<T>): Promise<T> {
    const check = () => {
      call.check?.()
      fence.check()
      if (!this.session.profile) throw new DesktopError('LOGIN_REQUIRED', sessionTexts.loginRequired)
    }
    return this.dependencies.connection.exchange(path, { ...call, check }, read, this.session.token)
  }

  async requireSession({ allowCached }: SessionCheck = {}): Promise<void> {
    if (this.dependencies.enterprise) throw new DesktopError('FEATURE_UNAVAILABLE', sessionTexts.noServices)
    const { session } = this
    if (allowCached && session.wasVerifiedLately) return
    await session.checking.run(() => this.checkSession(session))
  }

  async requireLocalSession(check?: SessionCheck): Promise<void> {
    if (!this.dependencies.enterprise && !this.isLocalDevelopment) await this.requireSession(check)
  }

  /** Never fails: what went wrong is in the state. */
  async restore(): Promise<void> {
    if (this.dependencies.enterprise) return
    const session = this.nextSession()
    try {
      if (this.pendingRanOut) throw authFailure('SESSION_INVALID', sessionTexts.pendingExpired)
      await (this.pending ? this.completeAuthentication(session, this.pending) : this.restoreStored(session))
    } catch (error) {
      session.connectionRetryable = isTransientConnection(error) && this.token !== undefined
      if (session.connectionRetryable) session.recoveryMessage = sessionTexts.restoreOffline
      else if (!this.pending) {
        session.recoveryMessage = error instanceof DesktopError ? error.message : sessionTexts.restoreUnavailable
      }
    }
  }

  /** The saved credential stays, for a later `restore`. */
  cancelRestore(): void {
    this.dropPending()
    this.nextSession().recoveryMessage = sessionTexts.restorePaused
  }

  recoverConnection(): Promise<void> {
    const { session, pending } = this
    return session.recovering.run(() =>
      pending && session.connectionRetryable
        ? this.completeAuthentication(session, pending)
        : this.requireLocalSession(),
    )
  }

  /** Leaves the present account at once, and enters the one whose token `obtainToken` returns. */
  async signIn(obtainToken: (signal: AbortSignal) => Promise<string>): Promise<SettledAccountState> {
    this.dropPending()
    const session = this.nextSession()
    const token = await obtainToken(session.signal)
    if (session.hasEnded) throw authFailure('CANCELLED')
    this.pending = new PendingAuthentication(token, this.dependencies.clock, () => this.expirePending())
    await this.completeAuthentication(session, this.pending)
    return this.state()
  }

  /** The user is signed out here before the service is told, whatever it answers. */
  async logout(): Promise<SettledAccountState> {
    const { token } = this.session
    this.dropPending()
    this.nextSession()
    await this.secrets.run(() => this.dependencies.store.clear())
    const isConfirmed = token === undefined || (await this.revoke(token))
    return { ...this.state(), ...(!isConfirmed && { message: sessionTexts.logoutUnconfirmed }) }
  }

  /** For a request that the service answered with 401: signs out and fails with `SESSION_INVALID`. */
  async endInvalidSession(): Promise<never> {
    this.nextSession()
    await this.afterDisowning()
    throw authFailure('SESSION_INVALID')
  }

  rename(nickname: string): void {
    if (this.session.profile) this.session.profile.nickname = nickname
  }

  private get isLocalDevelopment(): boolean {
    return this.dependencies.localDevelopment === true && this.session.token === undefined
  }

  private nextSession(): AccountSession {
    const previous = this.session
    this.session = new AccountSession(previous.generation + 1)
    previous.end()
    this.events.emit('generation-changed')
    return this.session
  }

  private async restoreStored(session: AccountSession): Promise<void> {
    const { store, service } = this.dependencies
    const stored = await this.secrets.run(() => store.read())
    if (session.hasEnded || stored === undefined) return
    if (!isRecord(stored) || stored.origin !== service.origin || !isToken(stored.token)) {
      return this.secrets.run(() => (session.hasEnded ? undefined : store.clear()))
    }
    session.token = stored.token
    await this.requireSession()
  }

  private async checkSession(session: AccountSession): Promise<void> {
    const { token } = session
    if (!token) throw new DesktopError('LOGIN_REQUIRED', sessionTexts.loginRequiredForResearch)
    const fence = this.fence(sessionTexts.changedTryAgain)
    const nicknameBefore = session.profile?.nickname
    try {
      const profile = await fence.after(readProfile(this.dependencies, token, session.signal))
      // The number has changed, or the answer is somebody else's. Under this generation all belongs to the first key.
      if (session.profile && session.profile.key !== profile.key) throw authFailure('SESSION_INVALID')
      // The user has chosen another meanwhile, and this answer may be the older one.
      if (session.profile && session.profile.nickname !== nicknameBefore) profile.nickname = session.profile.nickname
      session.verify(token, profile, this.dependencies.clock)
    } catch (error) {
      session.connectionRetryable = isTransientConnection(error)
      if (hasCode(error, 'SESSION_INVALID') && !session.hasEnded) {
        session.forget()
        await this.afterDisowning()
      }
      throw error
    }
  }

  private async completeAuthentication(session: AccountSession, pending: PendingAuthentication): Promise<void> {
    const guard = () => {
      if (session.hasEnded || this.pending !== pending) throw authFailure('CANCELLED')
      if (pending.hasExpired) throw authFailure('SESSION_INVALID', sessionTexts.pendingExpired)
    }
    try {
      guard()
      const profile = await readProfile(this.dependencies, pending.token, session.signal)
      guard()
      await this.dependencies.transport.credential(() => this.secrets.run(() => this.saveToken(pending.token, guard)))
      guard()
      this.dropPending()
      session.verify(pending.token, profile, this.dependencies.clock)
    } catch (error) {
      session.connectionRetryable = isTransientConnection(error)
      session.recoveryMessage = unfinishedSignInText(error) ?? session.recoveryMessage
      if (hasCode(error, 'SESSION_INVALID') && !session.hasEnded) this.dropPending()
      throw error
    }
  }

  private async saveToken(token: string, guard: () => void): Promise<void> {
    const { store, service } = this.dependencies
    guard()
    await store.write({ origin: service.origin, token })
    try {
      guard()
    } catch (error) {
      await store.clear()
      throw error
    }
  }

  private async afterDisowning(): Promise<void> {
    this.events.emit('disowned')
    // The token is worthless by now, so a file that stays behind must not hide why the request failed.
    await this.secrets
      .run(() => this.dependencies.store.clear())
      .catch(error => logEvent('account-credential-clear-failed', { code: classifyErrorCode(error) }))
  }

  private revoke(token: string): Promise<boolean> {
    return this.dependencies.connection
      .exchange('/api/auth/logout', { method: 'POST', timeoutMs: logoutTimeoutMs }, answer => answer.ok, token)
      .catch(() => false)
  }

  private dropPending(): void {
    this.pending?.discard()
    this.pending = undefined
    this.pendingRanOut = false
  }

  private expirePending(): void {
    this.pending = undefined
    this.pendingRanOut = true
    this.nextSession().recoveryMessage = sessionTexts.pendingExpired
  }
}
