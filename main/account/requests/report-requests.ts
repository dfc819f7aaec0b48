/*
 * Sends telemetry, activity events and observations in batches, and asks which observations the
 * service takes. Telemetry and activity events share `sendStatistics`, which insists on the key of
 * the current account. Observations may come without a key; they then go over the bare connection,
 * apart from the account. A refused batch of statistics gets one general error, while a refused
 * batch of observations reports its status and delay.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import type { ServiceAnswer } from '../http/service-answer.ts'
import type { AnswerReader, ServiceConnection } from '../http/service-connection.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { readNoticeJson } from './notice-json.ts'

interface ReportRequestsDependencies {
  account: AccountClient
  connection: ServiceConnection
  environment: string
  clock: Clock
}

const largestBatch = 100
const timeoutMs = 10_000
const answerLimitBytes = 64 * KiB
/**
 * A service that asks for a wait of 7200 seconds is reported as asking for 3,600,000 milliseconds.
 */
const longestRetryAfterMs = 3_600_000

/**
 * `enabled` may be missing, and a stated false is what turns the events off. Both schema numbers
 * must match exactly.
 */
const observationConfig = v.object({
  enabled: v.optional(v.custom(enabled => enabled !== false)),
  schema_version: v.literal(2),
  schema_revision: v.literal(2),
  supported_events: v.array(v.unknown()),
})

/** The diagnostics queue decides by the status whether to split the batch, wait, or take the older road. */
export class DiagnosticsRefusedError extends DesktopError {
  constructor(
    readonly status: number,
    readonly retryAfterMs: number,
  ) {
    super('DIAGNOSTICS_UNAVAILABLE', '诊断暂未上传，稍后会自动重试。')
  }
}

/** Carries the application's own reports. A batch goes out only under the account that it was collected under. */
export class ReportRequests {
  constructor(private readonly dependencies: ReportRequestsDependencies) {}

  async sendTelemetry(events: readonly object[], accountKey: string): Promise<void> {
    // The reader ignores the body, so a successful status is enough here.
    await this.sendStatistics('/api/v1/telemetry/events', events, accountKey, () => undefined)
  }

  async sendActivityEvents(events: readonly object[], accountKey: string): Promise<unknown> {
    if (this.dependencies.environment !== 'develop') throw sessionChanged()
    return this.sendStatistics('/api/v1/telemetry/activity-events', events, accountKey, readAnswer)
  }

  /** The names of the events that the service takes. */
  async observationCapabilities(accountKey?: string, signal?: AbortSignal): Promise<string[]> {
    const { account, connection } = this.dependencies
    // The owner is passed as a check and not tested just once up front, so that the exchange can
    // notice a change of account while it is under way.
    const call = { timeoutMs, signals: [account.signal, signal], check: () => this.checkOwner(accountKey) }
    const config = await connection.exchange('/api/v1/observability/config', call, answer =>
      answer.ok ? readAnswer(answer) : undefined,
    )
    // A refused answer arrives as undefined and, like a configuration of another revision, yields
    // no names. A successful answer that isn't JSON has already thrown in `readAnswer`.
    return v.is(observationConfig, config) ? config.supported_events.filter(name => typeof name === 'string') : []
  }

  /** Without an account key the batch is anonymous, and no change of account concerns it. */
  async sendObservations(events: readonly object[], accountKey?: string, signal?: AbortSignal): Promise<unknown> {
    const { account, connection, clock } = this.dependencies
    this.checkBatch(events, accountKey)
    const call = { json: { schema_version: 2, events }, timeoutMs, signals: [signal] }
    const read = (answer: ServiceAnswer) => {
      if (answer.ok) return readAnswer(answer)
      // Zero stands in when the answer names no delay.
      throw new DiagnosticsRefusedError(answer.status, answer.retryAfterMs(clock.now(), longestRetryAfterMs) ?? 0)
    }
    // This call carries the caller's signal but not the account's, so signing out doesn't cancel
    // an anonymous batch.
    if (!accountKey) return connection.exchange('/api/v1/observability/anonymous-reports', call, read)
    const signals = [account.signal, signal]
    return account.send(account.fence(), '/api/v1/observability/batches', { ...call, signals }, read)
  }

  private sendStatistics<T>(path: string, events: readonly object[], accountKey: string, read: AnswerReader<T>) {
    const { account } = this.dependencies
    // A batch of 100 events passes, and one of 101 gets the same error as a batch of another
    // account. The throw is synchronous, and both callers turn it into a rejection by being async.
    if (account.accountKey() !== accountKey || events.length > largestBatch) throw sessionChanged()
    return account.send(account.fence(), path, { json: { events }, timeoutMs, signals: [account.signal] }, answer => {
      if (!answer.ok) throw new DesktopError('TELEMETRY_UNAVAILABLE', '统计上报暂不可用。')
      return read(answer)
    })
  }

  private checkBatch(events: readonly object[], accountKey: string | undefined): void {
    if (events.length > largestBatch) throw sessionChanged()
    this.checkOwner(accountKey)
  }

  private checkOwner(accountKey: string | undefined): void {
    if (accountKey && accountKey !== this.dependencies.account.findAccountKey()) throw sessionChanged()
  }
}

function readAnswer(answer: ServiceAnswer): Promise<unknown> {
  return readNoticeJson(answer, answerLimitBytes)
}

function sessionChanged(): DesktopError {
  return new DesktopError('SESSION_CHANGED', sessionTexts.changed)
}
