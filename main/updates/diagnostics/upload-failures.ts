/*
 * Turns a failed upload into a pause before the next attempt and into a code that names the
 * failure. `UploadPostponed` carries its own waiting time, which `backOffAfter` reads like that of
 * any other failure.
 */
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { isUnsupportedStatus } from '../../account/index.ts'

/** Nothing was sent, and nothing will be for a while. */
export class UploadPostponed extends Error {
  constructor(
    code: string,
    readonly retryAfterMs: number,
  ) {
    super(code)
  }
}

export interface BackOff {
  pause: Cooldown
  failures: number
  /** Forgotten as soon as the network is back. */
  isNetworkFailure: boolean
}

/**
 * Compared with the failure's code, its name and the code of its cause, since a network error may
 * carry its mark in any of them.
 */
const networkCodes = new Set([
  'ECONNRESET',
  'ECONNREFUSED',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
  'NETWORK_UNAVAILABLE',
  'NETWORK_TIMEOUT',
  'CONNECTION_RESET',
  'TimeoutError',
])

export function backOffAfter(failure: unknown, failuresBefore: number, clock: Clock): BackOff {
  const { retryAfterMs, code, name, cause } = fieldsOf(failure)
  // 5 s, 10 s, 20 s and so on; the seventh would be 320 s and is cut to 300 s. Up to a fifth is
  // added after the cut, so the longest is just under 360 s. A longer `retryAfterMs` wins.
  const usualMs = Math.min(300_000, 5000 * 2 ** Math.min(failuresBefore, 6)) * (1 + Math.random() * 0.2)
  return {
    pause: new Cooldown(clock, Math.max(Number(retryAfterMs ?? 0), usualMs)),
    failures: failuresBefore + 1,
    isNetworkFailure: [code, name, fieldsOf(cause).code].some(mark => networkCodes.has(String(mark))),
  }
}

export function uploadErrorOf(failure: unknown): string {
  const { status } = fieldsOf(failure)
  if (status === 401) return 'SESSION_REQUIRED'
  if (status === 429) return 'UPLOAD_RATE_LIMITED'
  return isUnsupportedStatus(status) ? 'DIAGNOSTIC_ENDPOINT_UNAVAILABLE' : 'UPLOAD_UNAVAILABLE'
}
