/*
 * Holds the rules for talking to the gateway that its request and stream code share. A call
 * carries the current bearer key, a new request gets an idempotency key derived from its own
 * content, and a refusal is judged final or worth another attempt. Event numbers then decide
 * whether a resumed stream passes an event on, skips it or breaks off.
 */
import { createHash } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { matches } from '../../../../lib/pure/records.ts'
import { KiB } from '../../../../lib/pure/sizes.ts'
import type { HttpRequest } from '../http-bodies.ts'
import { permanentError } from './model-stream-error.ts'

export interface GatewayAccess {
  /** Without a trailing slash. */
  upstream: string
  key: string
  request: HttpRequest
}

export const receiptLimitBytes = 64 * KiB

const copiedHeaders = ['x-client-request-id', 'x-divur-turn-metadata', 'content-encoding']
const terminalTypes: unknown[] = ['response.completed', 'response.failed', 'response.incomplete', 'error']

export const isRequestId = (value: unknown): value is string => matches(value, /^[\w-]{1,128}$/)

export const isTerminalEvent = ({ type }: Record<string, unknown>): boolean => terminalTypes.includes(type)

export function callGateway(
  { upstream, key, request }: GatewayAccess,
  path: string,
  init: Omit<RequestInit, 'headers'> & { headers?: Record<string, string> },
): Promise<Response> {
  // The key is read at the time of the call, so a refreshed one counts from the next call on.
  // Coming last, it overrides a caller's own Authorization.
  const headers = { ...init.headers, Authorization: `Bearer ${key}` }
  return request(upstream + path, { ...init, headers, redirect: 'error' })
}

export function idempotencyKeyOf(headers: IncomingHttpHeaders, body: Uint8Array): string {
  // The same client id and the same body bytes give the same key, so a repeated POST can be
  // matched to the first.
  const clientRequestId = String(headers['x-client-request-id'] ?? '')
  return `recovery:${createHash('sha256').update(clientRequestId).update(body).digest('hex')}`
}

export function streamHeadersOf(given: IncomingHttpHeaders, idempotencyKey: string): Record<string, string> {
  const copied = copiedHeaders.flatMap(name => (typeof given[name] === 'string' ? [[name, given[name]]] : []))
  return {
    'Content-Type': 'application/json',
    Accept: 'text/event-stream',
    'Accept-Encoding': 'identity',
    'X-VRD-Gateway-Error-Contract': '2',
    'X-Vrd-Stream-Recovery': 'v1',
    'Idempotency-Key': idempotencyKey,
    ...Object.fromEntries(copied),
  }
}

/** A 429 that names no time is a used-up quota, which waiting won't mend. */
export function judgeRefusal({ status, headers }: Response, now: number) {
  const retryAfter = headers.get('retry-after') ?? ''
  // Seconds or a date: "3" gives 3000 ms, a date gives the time left until it. An unreadable date
  // gives NaN, which becomes 0 below, as does a past one.
  const delayMs = Number.isFinite(Number(retryAfter)) ? Number(retryAfter) * 1000 : Date.parse(retryAfter) - now
  const retryAfterMs = Math.max(0, delayMs || 0)
  return { permanent: status === 429 ? retryAfterMs === 0 : ![502, 503, 504].includes(status), retryAfterMs }
}

/** For a resumable stream, whose events the runtime must get once each and without a gap. */
export function isNewEvent(id: number, type: unknown, lastDelivered: number): boolean {
  if (id === 0 && type === 'error') return true
  if (id === 0) throw permanentError('输出续读序号缺失')
  // With 4 delivered, 5 is passed on, 3 is skipped as a repeat, and 6 throws because 5 would be
  // missing.
  if (id > lastDelivered + 1) throw permanentError('输出续读记录不连续')
  return id > lastDelivered
}
