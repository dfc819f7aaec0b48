/*
 * Builds status and headers for what the preview server answers: a file or part of one, a range
 * that can't be met, or a refusal. The responses share one set of headers, so the content policy
 * holds for failures as well. A failure of any kind is first reduced to a `Refusal`, whose code
 * then goes into the response.
 */
import { hasErrorCode } from '../../../lib/system-error.ts'
import type { SiteResponse } from '../../../shell/index.ts'
import type { ByteRange } from './resource-rules.ts'

export const errorHeader = 'X-VRD-Preview-Error'

/**
 * Without `allow-same-origin` the sandbox would give the page an opaque origin, and its own files
 * would be cross-origin to it.
 */
const commonHeaders = {
  'Cache-Control': 'no-store',
  'X-Content-Type-Options': 'nosniff',
  'Content-Security-Policy': [
    "default-src 'none'",
    "script-src 'self' 'unsafe-inline' http: https:",
    "style-src 'self' 'unsafe-inline' http: https:",
    "img-src 'self' data: blob: http: https:",
    "font-src 'self' data: http: https:",
    "media-src 'self' blob: http: https:",
    "connect-src 'self' http: https: ws: wss:",
    "frame-src 'none'",
    "worker-src 'none'",
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'none'",
    'sandbox allow-scripts allow-same-origin',
  ].join('; '),
}

export class Refusal extends Error {
  override readonly name = 'Refusal'

  constructor(
    readonly code: string,
    readonly status: number,
  ) {
    super(code)
  }
}

export function refusalResponse(failure: unknown, method: string): SiteResponse {
  const { code, status } = toRefusal(failure)
  // The code is also a header because a HEAD response has no body; `describeResourceFailure` reads
  // it from there.
  const headers = { ...commonHeaders, 'Content-Type': 'text/plain; charset=utf-8', [errorHeader]: code }
  return { status, headers, body: method === 'HEAD' ? undefined : code }
}

function toRefusal(failure: unknown): Refusal {
  if (failure instanceof Refusal) return failure
  if (hasErrorCode(failure, 'ENOENT')) return new Refusal('RESOURCE_MISSING', 404)
  // Whatever isn't recognized ends as PATH_BLOCKED, including the `DesktopError` of the path
  // rules.
  return new Refusal(hasErrorCode(failure, 'EACCES', 'EPERM') ? 'ACCESS_DENIED' : 'PATH_BLOCKED', 403)
}

export function unsatisfiableResponse(size: number): SiteResponse {
  return { status: 416, headers: { ...commonHeaders, 'Content-Range': `bytes */${size}` } }
}

/** Without its body. */
export function rangeResponse(type: string, { start, end, partial }: ByteRange, size: number): SiteResponse {
  // Both ends are inclusive: bytes 2 to 3 of 10 give length 2 and `bytes 2-3/10`. An empty file
  // comes as 0 to -1, which gives length 0.
  const headers = {
    ...commonHeaders,
    'Content-Type': type,
    'Content-Length': String(end - start + 1),
    'Accept-Ranges': 'bytes',
    ...(partial && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
  }
  return { status: partial ? 206 : 200, headers }
}
