import parseVersion from 'semver/functions/parse.js'
import type { AuthDiagnosticEvent, AuthRouteKind, TransportDiagnostics } from '../../../common/account/index.ts'
import type { ServiceEnvironment } from '../../../common/build.ts'
import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { isRecord, isTextBetween } from '../../../lib/pure/records.ts'
import { Ring } from '../../../lib/pure/ring.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import type { Refusal, ServiceAnswer } from '../http/service-answer.ts'
import type { ServiceConnection } from '../http/service-connection.ts'
import { legacyOrigin } from '../http/service-origin.ts'
import { AuthAttempt, type StageRecord } from './auth-attempt.ts'
import {
  type AuthErrorCode,
  authErrorMessages,
  authFailure,
  isAuthErrorCode,
  networkFailureOf,
  refusalOf,
} from './auth-errors.ts'

interface AuthTransportDependencies {
  connection: ServiceConnection
  service: ServiceEnvironment
  version: string
  clock: Clock
  networkDiagnostics?: () => TransportDiagnostics | undefined
}

interface AuthRequest {
  body?: object
  signal: AbortSignal
  token?: string
}

const minimumClientVersion = '0.1.0-beta.20'
const profileTimeoutMs = 12_000
const requestTimeoutMs = 15_000
const defaultBackOffMs = 60_000
const shortestBackOffMs = 1000
const unrecognised: Refusal = ['INVALID_SERVICE', authErrorMessages.INVALID_SERVICE]

const routeKinds = new Map<string, AuthRouteKind>([
  ['/auth/me', 'profile'],
  ['/auth/login', 'login'],
  ['/auth/register', 'register'],
  ['/auth/send-sms', 'sms'],
  ['/auth/send-reset-sms', 'sms'],
  ['/auth/reset-password', 'reset'],
])

export function isToken(value: unknown): value is string {
  return isTextBetween(value, 1, 16_384)
}

/** Sends the account routes, and turns whatever comes back into an object or a failure that a user can read. */
export class AuthTransport {
  private readonly events = new Ring<AuthDiagnosticEvent>(200)
  private readonly backOffs = new Map<AuthRouteKind, Cooldown>()

  constructor(private readonly dependencies: AuthTransportDependencies) {}

  async json(path: string, { body, signal, token }: AuthRequest): Promise<Record<string, unknown>> {
    const kind = routeKinds.get(path) ?? 'legal'
    const attempt = new AuthAttempt(kind, kind === 'profile' ? 'profile_fetch' : 'auth_submit', this.keep)
    const version = parseVersion(this.dependencies.version)
    const call = {
      json: body,
      headers: {
        'Content-Type': 'application/json',
        'X-VRD-Client-Version': version?.version,
        ...attempt.trace.headers,
      },
      timeoutMs: kind === 'profile' ? profileTimeoutMs : requestTimeoutMs,
      signals: [signal],
    }
    try {
      if (kind !== 'legal' && version?.compare(minimumClientVersion) === -1) throw authFailure('UPDATE_REQUIRED')
      if (this.backOffs.get(kind)?.isRunning) throw authFailure('RATE_LIMITED')
      const read = (answer: ServiceAnswer) => this.read(kind, answer, attempt)
      const value = await this.dependencies.connection.exchange(`/api${path}`, call, read, token)
      attempt.succeed()
      return value
    } catch (error) {
      if (signal.aborted) throw attempt.fail(authFailure('CANCELLED'), hasCode(signal.reason, 'SESSION_CHANGED'))
      const isOurs = error instanceof DesktopError && isAuthErrorCode(error.code)
      throw attempt.fail(isOurs ? error : networkFailureOf(error, this.redirectCode))
    }
  }

  /** Saving the token is the last stage of a sign-in, and is recorded like the others. */
  async credential(save: () => Promise<void>): Promise<void> {
    const attempt = new AuthAttempt('credential', 'credential_store', this.keep)
    try {
      await save()
      attempt.succeed()
    } catch (error) {
      throw attempt.fail(authFailure(hasCode(error, 'CANCELLED') ? 'CANCELLED' : 'CREDENTIAL_STORE'))
    }
  }

  diagnostics(): AuthDiagnosticEvent[] {
    return this.events.snapshot()
  }

  private async read(kind: AuthRouteKind, answer: ServiceAnswer, attempt: AuthAttempt) {
    attempt.httpStatus = answer.status
    if (kind !== 'profile') attempt.advanceTo('auth_response_read')
    if (answer.status === 429) this.backOff(kind, answer)
    const code = this.codeOfStatus(kind, answer.status)
    if (code) throw authFailure(code)
    if (!answer.isJson) throw authFailure('INVALID_SERVICE')
    const value = await answer.json({ limitBytes: MiB, tooLarge: unrecognised }, unrecognised)
    if (!answer.ok) throw refusalOf(kind, answer.status, value)
    if (!isRecord(value) || !hasRequiredFields(kind, value)) throw authFailure('INVALID_SERVICE')
    return value
  }

  private backOff(kind: AuthRouteKind, answer: ServiceAnswer): void {
    const { clock } = this.dependencies
    const durationMs = Math.max(shortestBackOffMs, answer.retryAfterMs(clock.now()) ?? defaultBackOffMs)
    this.backOffs.set(kind, new Cooldown(clock, durationMs))
  }

  /** The statuses that say everything by themselves. */
  private codeOfStatus(kind: AuthRouteKind, status: number): AuthErrorCode | undefined {
    if (status === 429) return 'RATE_LIMITED'
    if (status >= 500) return 'ACCOUNT_UNAVAILABLE'
    if (status === 426) return 'UPDATE_REQUIRED'
    if (status >= 300 && status < 400) return this.redirectCode
    return kind === 'profile' && (status === 401 || status === 403) ? 'SESSION_INVALID' : undefined
  }

  /** The retired plain origin redirects to the secure one: whoever still asks there needs a newer version. */
  private get redirectCode(): AuthErrorCode {
    const { connection, service } = this.dependencies
    const isRetired = connection.origin !== service.origin && connection.origin === legacyOrigin(service.origin)
    return isRetired ? 'UPDATE_REQUIRED' : 'REDIRECT_REFUSED'
  }

  private readonly keep = (record: StageRecord): void => {
    const { version, service, networkDiagnostics } = this.dependencies
    this.events.add({
      ...record,
      version: /^[\w.+-]{1,64}$/.test(version) ? version : 'unknown',
      environment: service.environment,
      network: networkDiagnostics?.(),
    })
  }
}

function hasRequiredFields(kind: AuthRouteKind, answer: Record<string, unknown>): boolean {
  if (kind === 'profile') return typeof answer.phone === 'string' && typeof answer.nickname === 'string'
  return kind === 'login' || kind === 'register' ? isToken(answer.access_token) : true
}
