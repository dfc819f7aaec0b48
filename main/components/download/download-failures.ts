/*
 * Sorts what goes wrong with a component's download into errors that carry a code and a sentence.
 * A refused HTTP status gets a code that already says whether another attempt makes sense. The
 * retry test reads such codes beside those of the network layer, following the chain of causes.
 * Whatever ends a preparation gets its final code here, and a separate summary turns an error with
 * its causes into a plain object.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'
import type { ComponentWording } from './wording.ts'

const passingCodes = [
  'OFFICE_DOWNLOAD_RETRY',
  'BLENDER_DOWNLOAD_RETRY',
  'ECONNRESET',
  'ECONNREFUSED',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
]
const passingStatuses = [408, 429, 500, 502, 503, 504]
const summaryDepth = 3
const summaryLength = 512

export function isRetryableDownloadError(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  if (hasErrorCode(error, ...passingCodes) || error.name === 'TimeoutError') return true
  // A cause decides alone. The bare "fetch failed" below counts only when there is no cause, so a
  // fetch whose cause is permanent isn't tried again.
  if (error.cause) return isRetryableDownloadError(error.cause)
  return error instanceof TypeError && error.message === 'fetch failed'
}

export function refusedDownload(status: number, { prefix, name, refused }: ComponentWording): DesktopError {
  const cause = Object.assign(new Error(`${name} HTTP ${status}`), { code: `HTTP_${status}` })
  // With the prefix OFFICE, 503 gives OFFICE_DOWNLOAD_RETRY, which passingCodes lists, while 404
  // gives OFFICE_DOWNLOAD and isn't retried. A new prefix needs its own entry in that list.
  const code = passingStatuses.includes(status) ? `${prefix}_DOWNLOAD_RETRY` : `${prefix}_DOWNLOAD`
  return new DesktopError(code, refused, undefined, { cause })
}

/** Gives a failed preparation its code and its sentence. */
export function describeFailure(
  cause: unknown,
  wording: ComponentWording,
  { isClosed, isDownloading }: { isClosed: boolean; isDownloading: boolean },
): DesktopError {
  if (cause instanceof DesktopError) return cause
  const { prefix } = wording
  const failure = (code: string, message: string) => new DesktopError(code, message, undefined, { cause })
  if (!isClosed && isDownloading && isRetryableDownloadError(cause)) {
    return failure(`${prefix}_NETWORK`, wording.interrupted)
  }
  if (hasErrorCode(cause, 'ENOSPC')) return failure(`${prefix}_DISK`, '磁盘空间不足，请释放空间后重试。')
  if (hasErrorCode(cause, 'EACCES', 'EPERM')) return failure(`${prefix}_PERMISSION`, wording.notWritable)
  return failure(wording.generalCode, isClosed ? wording.stopped : wording.failed)
}

/**
 * The depth falls by one at each cause, so the default of 3 yields at most four nested levels, and
 * a cause that leads back to itself still ends.
 */
export function errorSummary(error: unknown, depth = summaryDepth): object {
  if (!(error instanceof Error)) return { name: 'UnknownError' }
  return {
    name: error.name,
    code: 'code' in error ? error.code : undefined,
    message: cutText(error.message, summaryLength),
    cause: error.cause && depth > 0 ? errorSummary(error.cause, depth - 1) : undefined,
  }
}
