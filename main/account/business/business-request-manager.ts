/*
 * Follows a business request from admission to its end. `begin` checks it, starts a timer and
 * hands back a handle; the sender passes on the signal, calls `waitOn` while data moves and must
 * call `finish` at the end. The timer and the cancel methods only abort the signal, so an entry
 * keeps its id and its place among those in flight until `finish` removes it. `finish` then stores
 * an event for the diagnostics and records an observation with the trace.
 */
import * as v from 'valibot'
import type { BusinessRequest, BusinessRequestEvent } from '../../../common/account/index.ts'
import { DesktopError, type ErrorCode, invalidInput, toDesktopError } from '../../../common/errors/index.ts'
import type { ObservationEvent } from '../../../common/observation.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { isIntegerBetween, matches } from '../../../lib/pure/records.ts'
import { Ring } from '../../../lib/pure/ring.ts'
import { createTraceContext } from '../../core/index.ts'
import type { Refusal } from '../http/service-answer.ts'
import { uploadTimeoutMs } from '../http/upload-timeout.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { normalizeEndpoint } from './endpoint-label.ts'

export interface RequestOutcome {
  /** `OK`, `HTTP_<status>`, a code of the service, or that of the failure. */
  code: ErrorCode
  status?: number
  serviceRequestId?: string
}

export interface RequestHandle {
  requestId: string
  headers: Record<string, string>
  signal: AbortSignal
  /** To be called at each sign of life, since only silence is a time-out. */
  waitOn(): void
  finish(outcome: RequestOutcome): void
}

interface Entry {
  owner: number
  revision: number
  controller: AbortController
}

const mostInFlight = 128
const defaultTimeoutMs = 60_000
const leastUploadTimeoutMs = 120_000
/**
 * A time-out is left out on purpose of meaning: it aborts the signal as well, but is observed as a
 * failure and not as a cancellation.
 */
const cancellationCodes: ErrorCode[] = ['CANCELLED', 'SESSION_CHANGED', 'NAVIGATION_CANCELLED']

const sessionChanged: Refusal = ['SESSION_CHANGED', sessionTexts.changed]

/**
 * An abort whose code isn't listed, such as `CANCELLED`, is recorded as `unknown`.
 */
const cancelReasons = new Map<ErrorCode, string>([
  ['SESSION_CHANGED', 'account_changed'],
  ['NAVIGATION_CANCELLED', 'navigation'],
  ['NETWORK_TIMEOUT', 'timeout'],
])

/**
 * This comes with the request and ends up in the diagnostics, so its values are checked. Further
 * fields pass, but `describe` copies only these three.
 */
const diagnosticContext = v.object({
  retryCount: v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(100_000)),
  visible: v.boolean(),
  online: v.boolean(),
})

/** Knows every business request in flight and whose it is, ends those that take too long, and records each end. */
export class BusinessRequestManager {
  private readonly entries = new Map<string, Entry>()
  /**
   * Adding to a full ring drops the oldest event, so the memory used stays bounded.
   */
  private readonly events = new Ring<BusinessRequestEvent>(200)
  private isClosed = false

  begin(request: BusinessRequest, owner: number, revision: number): RequestHandle {
    // Throws before a timer or an entry exists, so a refused request leaves nothing to clean up
    // and no event.
    const requestId = this.admit(request, owner)
    const key = entryKey(owner, requestId)
    const entry = { owner, revision, controller: new AbortController() }
    const { signal } = entry.controller
    const trace = createTraceContext(requestId)
    const startedAt = performance.now()
    const timeoutMs = request.timeoutMs ?? defaultTimeoutOf(request)
    // Unreferenced, so that a waiting request alone doesn't keep the process alive.
    const timer = setTimeout(() => abort(entry, ['NETWORK_TIMEOUT', '连接超时，请重试。']), timeoutMs).unref()
    this.entries.set(key, entry)

    const finish = (outcome: RequestOutcome) => {
      // Makes a second call harmless. Comparing the entry, and not just the key, also keeps a late
      // call from removing a newer request that reuses the id.
      if (this.entries.get(key) !== entry) return
      clearTimeout(timer)
      this.entries.delete(key)
      const elapsedMs = performance.now() - startedAt
      // The reason comes from the signal, while the code comes from the sender's outcome;
      // `observationOf` needs both to tell a cancellation from a failure.
      const cancelReason = signal.aborted
        ? (cancelReasons.get(toDesktopError(signal.reason).code) ?? 'unknown')
        : undefined
      const event = { ...describe(request, cancelReason), ...outcome, requestId, elapsedMs: Math.round(elapsedMs) }
      this.events.add(event)
      // The trace gets the exact duration, the stored event a rounded one.
      trace.record({ ...observationOf(event, cancelReason), duration_ms: elapsedMs })
    }
    // `refresh` starts the whole time-out anew: with 60 seconds, data after 59 allows another 60.
    return { requestId, headers: trace.headers, signal, waitOn: () => void timer.refresh(), finish }
  }

  /**
   * Does nothing for an unknown id or another revision, so a late cancel can't hit a request of
   * the next session.
   */
  cancel(requestId: unknown, owner: number, revision: unknown): void {
    const entry = this.entries.get(entryKey(owner, requestId))
    if (entry && entry.revision === revision) abort(entry, ['CANCELLED', '请求已取消。'])
  }

  cancelOwner(owner: number): void {
    // Aborting may lead to `finish` and so to a deletion during the loop, which a Map's iterator
    // allows.
    for (const entry of this.entries.values()) {
      if (entry.owner === owner) abort(entry, ['NAVIGATION_CANCELLED', '窗口已关闭。'])
    }
  }

  cancelAll(): void {
    for (const entry of this.entries.values()) abort(entry, sessionChanged)
  }

  /** What still waits in a queue, such as a large upload, would otherwise begin now and hold up the quit. */
  close(): void {
    this.isClosed = true
    this.cancelAll()
  }

  diagnostics(): BusinessRequestEvent[] {
    return this.events.snapshot()
  }

  /**
   * An id is made up only when none is given. An id that is given must have 8 to 100 letters,
   * digits or hyphens, so it can't contain the colon of `entryKey`.
   */
  private admit({ requestId = newId(), method, timeoutMs, context }: BusinessRequest, owner: number): string {
    if (this.isClosed) throw new DesktopError(...sessionChanged)
    if (!matches(requestId, /^[a-zA-Z0-9-]{8,100}$/)) throw invalidInput('无效请求标识。')
    // Only a GET may choose its time-out: 99 ms is refused, 100 ms accepted. The time for a write
    // follows from its size.
    if (timeoutMs !== undefined && (method !== 'GET' || !isIntegerBetween(timeoutMs, 100, 60_000))) {
      throw invalidInput('无效读取超时。')
    }
    if (this.entries.has(entryKey(owner, requestId))) throw new DesktopError('BUSY', '请求正在进行。')
    if (this.entries.size >= mostInFlight) throw new DesktopError('BUSY', '正在处理的请求过多，请稍后重试。')
    if (context !== undefined && !v.is(diagnosticContext, context)) throw invalidInput('无效诊断上下文。')
    return requestId
  }
}

/**
 * The owner is part of the key, so two windows can use the same id at once: `1:request-1` and
 * `2:request-1`.
 */
function entryKey(owner: number, requestId: unknown): string {
  return `${owner}:${requestId}`
}

function defaultTimeoutOf({ form, binary }: BusinessRequest): number {
  // An empty form is still a form and gets the time of an upload.
  if (!form && !binary) return defaultTimeoutMs
  let sizeBytes = binary?.length ?? 0
  // Text parts have no `bytes` and add nothing to the size.
  for (const { bytes } of form ?? []) sizeBytes += bytes?.length ?? 0
  return uploadTimeoutMs(sizeBytes, leastUploadTimeoutMs)
}

/**
 * The first abort decides: a signal keeps its reason, so a cancel after a time-out doesn't change
 * what is reported.
 */
function abort({ controller }: Entry, reason: Refusal): void {
  controller.abort(new DesktopError(...reason))
}

/**
 * The path is recorded only as a normalized endpoint, so ids in it don't reach the events.
 */
function describe({ method, path, context }: BusinessRequest, cancelReason: string | undefined) {
  return {
    endpoint: normalizeEndpoint(path),
    method,
    retryCount: context?.retryCount ?? 0,
    visible: context?.visible,
    online: context?.online,
    accountChanged: cancelReason === 'account_changed',
  }
}

function observationOf(event: BusinessRequestEvent, cancelReason: string | undefined): ObservationEvent {
  const { code, status, endpoint } = event
  const isCancelled = cancelReason !== undefined && cancellationCodes.includes(code)
  // Having no avatar is an ordinary answer, so its 404 counts as a success, though the code is
  // still reported.
  const isSuccess = code === 'OK' || code === 'AVATAR_NOT_SET'
  // A change of account gives `cancelled` at level `info`; a time-out gives `failed` at level
  // `error`.
  const isExpected = isSuccess || (isCancelled && cancelReason !== 'unknown')
  const failureLevel = status === 403 ? 'warn' : 'error'
  const endedAs = isSuccess ? 'success' : 'failed'
  return {
    event_name: 'network.request.result',
    result: isCancelled ? 'cancelled' : endedAs,
    level: isExpected ? 'info' : failureLevel,
    error_code: code === 'OK' ? undefined : code,
    service_request_id: event.serviceRequestId,
    attributes: {
      module: endpoint.includes('/avatar') ? 'avatar' : 'network',
      stage: 'send',
      reason_code: code,
      endpoint,
      method: event.method,
      attempt: event.retryCount,
      account_changed: event.accountChanged,
      cancel_reason: cancelReason,
      http_status: status,
    },
  }
}
