/*
 * Carries events from the gateway to a waiting runtime response, across breaks on the gateway's
 * side. A loop opens the request and consumes its events; when that fails, it parks on a deferred
 * answer, which a later reopen fills so that the loop continues on the same response. The
 * request's sequence number links the two sides of a break: it tells the gateway where to resume
 * and lets repeats be dropped. A terminal event, a refusal or an abort ends the loop.
 */
import type { ServerResponse } from 'node:http'
import type { ModelActivity } from '../../../../common/conversation/index.ts'
import { type GatewayFailure, gatewayFailureFromEvent } from '../../../../common/turn-failures/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { type Deferred, deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { SingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { unlessAborted } from '../../../../lib/waiting/unless-aborted.ts'
import { beginEventStream, readResponseBody, sendEvent } from '../http-bodies.ts'
import { type EventLimit, readServerSentEvents } from '../server-sent-events.ts'
import { isNewEvent, isTerminalEvent, receiptLimitBytes } from './gateway-protocol.ts'
import type { GatewayRequest } from './gateway-request.ts'
import { isProgressEvent, modelActivityState } from './model-activity.ts'
import { ModelRequestRejected, ModelStreamError, permanentError } from './model-stream-error.ts'

const eventLimit: EventLimit = {
  size: 16 * MiB,
  // Counts UTF-8 bytes, not characters: "你好" is 6. Exceeding the limit is permanent, as resuming
  // would meet the same event again.
  sizeOf: text => Buffer.byteLength(text),
  exceeded: () => permanentError('模型输出事件超过限制'),
}

interface GatewayStreamDependencies {
  request: GatewayRequest
  response: ServerResponse
  onParked(): void
  onFailure(failure: GatewayFailure): void
  /** `activity` may have changed. */
  onChange(): void
}

/** Relays one request's events to the runtime, and keeps the runtime waiting while the gateway's side is broken. */
export class GatewayStream {
  private readonly controller = new AbortController()
  private readonly reopening = new SingleFlight<void>()
  private readonly started: number
  private lastProgress: number
  /**
   * Set while the loop waits for the gateway's side to be opened again; `reopened` is the answer
   * it waits for.
   */
  private parking: { error: unknown; reopened: Deferred<Response> } | undefined
  private isDone = false

  constructor(private readonly dependencies: GatewayStreamDependencies) {
    this.started = this.lastProgress = performance.now()
  }

  get isParked(): boolean {
    return this.parking !== undefined && !this.isDone
  }

  get activity(): ModelActivity | undefined {
    if (this.isDone || this.parking) return undefined
    return modelActivityState(this.started, this.lastProgress, performance.now())
  }

  /** Until the runtime has the last event or the refusal, or the stream is aborted. */
  async run(): Promise<void> {
    const { signal } = this.controller
    let opening = this.dependencies.request.open(signal)
    while (true) {
      try {
        // The inner await also keeps a rejection from `consume` inside this try, so a break in
        // mid-stream parks just as a failed opening does.
        return await this.consume(await unlessAborted(opening, signal))
      } catch (error) {
        // Checked first, since an abort also surfaces as an error and must not park a stream whose
        // runtime has gone.
        if (signal.aborted) return
        if (error instanceof ModelRequestRejected) return this.passOn(error.answer)
        opening = this.park(error)
      }
    }
  }

  /** Resolves once the gateway's side is open again; `run` relays the rest. A failure leaves the stream parked. */
  reopen(signal: AbortSignal): Promise<void> {
    return this.reopening.run(async () => {
      const { parking } = this
      if (!parking || this.isDone) return
      // The gateway isn't asked again after a permanent error; the caller gets the stored one each
      // time.
      if (parking.error instanceof ModelStreamError && parking.error.permanent) throw parking.error
      try {
        parking.reopened.resolve(
          await this.dependencies.request.open(AbortSignal.any([signal, this.controller.signal])),
        )
      } catch (error) {
        // A refusal goes to the waiting loop, which hands it to the runtime. Other errors go to
        // the caller, and the loop stays parked for the next attempt.
        if (!(error instanceof ModelRequestRejected)) throw error
        parking.reopened.reject(error)
      }
      // Cleared before the loop can resume, because settling the promise only queues its
      // continuation. Cleared any later, it could wipe out a new parking.
      this.parking = undefined
      this.dependencies.onChange()
    })
  }

  abort(): void {
    this.isDone = true
    this.controller.abort(new Error('CANCELLED'))
  }

  private park(error: unknown): Promise<Response> {
    const reopened = deferred<Response>()
    // Stored before the callbacks, which may read `isParked` or `activity` at once.
    this.parking = { error, reopened }
    this.dependencies.onChange()
    this.dependencies.onParked()
    return reopened.promise
  }

  private async consume({ body }: Response): Promise<void> {
    const { request, response } = this.dependencies
    const { signal } = this.controller
    // After a resumption the head has long been sent, and events simply continue in the same
    // response.
    if (!response.headersSent) beginEventStream(response)
    if (!body) throw new Error('MODEL_EMPTY_STREAM')
    for await (const { id, data } of readServerSentEvents(body, eventLimit)) {
      signal.throwIfAborted()
      const event = fieldsOf(JSON.parse(data))
      // Without negotiated recovery, events are relayed without checking their numbers.
      if (request.negotiated && !isNewEvent(id, event.type, request.sequence)) continue
      this.note(event)
      await sendEvent(response, data, signal)
      // Advanced only after the event is written, so a break before that makes the gateway send it
      // again. An id of 0 keeps the former number.
      request.sequence = id || request.sequence
      if (this.isDone) return
    }
    // A body that ends without a terminal event counts as a break and parks the stream.
    throw new Error('MODEL_STREAM_INTERRUPTED')
  }

  /** Before the runtime has the event, since its report of a failure is looked up at once. */
  private note(event: Record<string, unknown>): void {
    const { request, onFailure, onChange } = this.dependencies
    if (isProgressEvent(event)) this.lastProgress = performance.now()
    if (isTerminalEvent(event)) {
      this.isDone = true
      // Lets a later `cancel` return true without calling the gateway.
      request.settled = true
      const failure = gatewayFailureFromEvent(event, request.requestId)
      if (failure) onFailure(failure)
    }
    onChange()
  }

  /**
   * The status can still be written here, because a request yields this kind of refusal only
   * before its first stream has opened.
   */
  private async passOn(refusal: Response): Promise<void> {
    const { request, response } = this.dependencies
    this.isDone = true
    request.settled = true
    const body = await readResponseBody(refusal, receiptLimitBytes, new Error('MODEL_ERROR_TOO_LARGE'))
    response.writeHead(refusal.status, { 'Content-Type': refusal.headers.get('content-type') ?? 'application/json' })
    response.end(body)
  }
}
