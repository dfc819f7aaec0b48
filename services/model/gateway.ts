/*
 * Accepts model requests, runs each in the background and writes its events to a log from which
 * readers are served. `accept` checks a request, logs it as running and starts it without waiting;
 * the id it returns is what later reads and cancels go by. The log holds the status, while a map
 * in memory holds the abort controller of each run in this process. A run ends with a final event
 * of the model, a confirmed stop or a failure, but closing the gateway leaves its status
 * untouched.
 */
import * as v from 'valibot'
import type { RoutedRequest } from '../http/call.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { fingerprintOf, keyReused } from '../http/operations.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Quotas } from '../membership/quotas.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId, sha256 } from '../store/tokens.ts'
import { ModelFailure } from './failure.ts'
import type { Model, ModelEvent } from './model.ts'
import { type ModelRequest, requireAnswerable } from './model-request.ts'
import { type LoggedRequest, RequestLog, type RequestStatus } from './request-log.ts'

export interface GatewayWatcher {
  modelFailed?(failure: ModelFailure): void
  failed(error: unknown): void
}

interface GatewayDependencies extends RecordDependencies {
  memberships: Memberships
  quotas: Quotas
  model: Model
  watcher: GatewayWatcher
}

/** How long a cancel waits for the model before it answers that the request is still running. */
const stopWaitMs = 100

const endings = new Map<string, RequestStatus>([
  ['response.completed', 'completed'],
  ['response.incomplete', 'incomplete'],
])
const withUsage = v.object({ response: v.object({ usage: v.object({ total_tokens: v.number() }) }) })
const cancelledEvent = {
  type: 'response.incomplete',
  response: { object: 'response', status: 'incomplete', incomplete_details: { reason: 'cancelled' } },
}

/** Runs each model request once and to its end, whoever is listening: connections only read its log. */
export class Gateway {
  readonly model: Model
  private readonly log: RequestLog
  private readonly running = new Map<string, AbortController>()
  private closed = false

  constructor(private readonly dependencies: GatewayDependencies) {
    this.model = dependencies.model
    this.log = new RequestLog(dependencies)
  }

  /** Ends the requests that an earlier run of the services left unfinished. */
  failInterrupted(): void {
    const interrupted = new ModelFailure('MODEL_STREAM_FAILED', 'The services were stopped during this request', {
      reason_code: 'GATEWAY_RESTARTED',
    })
    for (const request of this.log.allRunning()) this.fail(request, interrupted)
  }

  /** Returns the id of the new request. A key that is known is refused, naming the request that has it. */
  accept(accountId: number, body: ModelRequest, http: RoutedRequest): string {
    const { memberships, quotas, noteEffect } = this.dependencies
    const key = http.headers['idempotency-key']?.toString()
    // Without a key, or with an empty one, both are null and a repeat can't be recognised.
    const [keyHash, fingerprint] = key ? [sha256(key), fingerprintOf(key, http)] : [null, null]
    const known = keyHash && this.log.findByKey(accountId, keyHash)
    // Settled before membership and quota, so a client that repeats an accepted request still
    // learns its id when the quota has run out since.
    if (known) throw known.fingerprint === fingerprint ? alreadyAccepted(known) : keyReused()
    // All checks come before the log entry, so a refused request leaves nothing behind and its key
    // can be used again.
    memberships.requireTier(accountId)
    if (this.model.isMetered) quotas.requireQuota(accountId)
    requireAnswerable(body, this.model.entries)

    const id = newId('virelo')
    const request: LoggedRequest = { id, accountId, httpRequestId: http.id, keyHash, fingerprint, status: 'running' }
    this.log.add(request)
    noteEffect({ name: 'model-request.accepted', accountId, detail: { id, body } })
    // Not awaited, so the id is returned while the model works. `run` handles the model's errors
    // itself; this catch gets what fails in that handling, such as writing the ending.
    this.run(request, body).catch(this.dependencies.watcher.failed)
    return id
  }

  events(accountId: number, id: string, after: number, signal: AbortSignal): AsyncIterable<string> {
    requireOwn(accountId, this.log.find(id))
    const count = this.log.eventCount(id)
    // `after` is the number of the last event that the reader has. With 5 events logged, 5 asks
    // for what follows them and 6 is refused.
    if (after > count) throw new HttpRefusal(422, 'REQUEST_INVALID', `query.after must be <=${count}`)
    return this.log.follow(id, after, signal)
  }

  lookUp(accountId: number, key: string) {
    return receiptOf(requireOwn(accountId, this.log.findByKey(accountId, sha256(key))))
  }

  async cancel(accountId: number, id: string, signal: AbortSignal) {
    requireOwn(accountId, this.log.find(id))
    this.stop(id)
    await this.dependencies.wakeups.until(() => !this.log.isRunning(id), { signal, waitMs: stopWaitMs })
    // Read again, because the status may have changed during the wait.
    return receiptOf(requireOwn(accountId, this.log.find(id)))
  }

  stop(id: string): void {
    // A request that has ended has no controller in the map, so stopping it again does nothing.
    this.running.get(id)?.abort()
  }

  /** What still runs is left so in the log, as a crash would leave it; the next start ends it as failed. */
  close(): void {
    // Set before the aborts, because `run` checks it first. Otherwise the aborted runs would be
    // logged as cancelled and the next start wouldn't find them.
    this.closed = true
    for (const run of this.running.values()) run.abort()
  }

  private async run(request: LoggedRequest, body: ModelRequest): Promise<void> {
    const run = new AbortController()
    this.running.set(request.id, run)
    try {
      await this.record(request, this.model.answer(body, run.signal), run.signal)
    } catch (error) {
      if (this.closed) return
      // After an abort any error counts as the stop, whatever its type. The cancel is confirmed
      // only here, once the model's stream has really ended.
      if (run.signal.aborted) this.confirmStop(request)
      else this.fail(request, this.failureOf(error))
    } finally {
      this.running.delete(request.id)
    }
  }

  private async record({ id, accountId }: LoggedRequest, events: AsyncIterable<ModelEvent>, signal: AbortSignal) {
    for await (const event of events) {
      // An event that arrives after the abort isn't logged, not even a final one; the throw leads
      // to the cancelled ending instead.
      signal.throwIfAborted()
      const status = endings.get(event.type)
      if (status) {
        // A final event without a numeric total counts as 0 tokens.
        const tokens = v.is(withUsage, event) ? event.response.usage.total_tokens : 0
        if (this.model.isMetered) this.dependencies.quotas.charge(accountId, tokens)
        // The charge comes before the ending is logged, so a reader who sees the last event finds
        // the tokens already counted. Returning here also leaves anything after the final event
        // unread.
        return this.log.end(id, status, event)
      }
      this.log.append(id, event)
    }
    throw new ModelFailure('MODEL_STREAM_FAILED', 'The stream of the model ended before its answer did')
  }

  private confirmStop({ id, accountId }: LoggedRequest): void {
    this.log.end(id, 'cancelled', cancelledEvent)
    this.dependencies.noteEffect({ name: 'model-request.cancelled', accountId, detail: { id } })
  }

  private fail({ id, httpRequestId }: LoggedRequest, failure: ModelFailure): void {
    this.log.end(id, 'failed', failure.toEvent(id, httpRequestId))
    this.dependencies.watcher.modelFailed?.(failure)
  }

  private failureOf(error: unknown): ModelFailure {
    if (error instanceof ModelFailure) return error
    // A `ModelFailure` is reported later by `fail`. Any other error is reported here in full, and
    // the reader of the stream gets only a general message in its place.
    this.dependencies.watcher.failed(error)
    return new ModelFailure('MODEL_FAILED', 'The local services failed; their console says why')
  }
}

function requireOwn(accountId: number, request: LoggedRequest | undefined): LoggedRequest {
  // A missing request and one of another account get the same refusal, so the answer doesn't tell
  // that the id exists.
  if (request?.accountId === accountId) return request
  throw new HttpRefusal(404, 'MODEL_REQUEST_NOT_FOUND', 'This account has no such model request')
}

function alreadyAccepted({ id }: LoggedRequest): HttpRefusal {
  const message = 'This request was accepted before; read its events'
  return new HttpRefusal(409, 'MODEL_REQUEST_ALREADY_ACCEPTED', message, { detail: { request_id: id } })
}

function receiptOf({ id, status }: LoggedRequest) {
  return { request_id: id, status, stop_confirmed: status !== 'running' }
}
