/*
 * Decides whether a failed query is asked again, and after how long.
 */
import { DesktopRequestError, isRequestCancelled, isSessionFailure } from './request-error.ts'

const maxRetries = 2
const firstDelayMs = 1000
const longestDelayMs = 10_000

/** Asking again can't help after a cancellation, a mistake of ours or a change of account. */
export function shouldRetryCollaborationQuery(earlierFailures: number, error: unknown): boolean {
  if (earlierFailures >= maxRetries || isRequestCancelled(error)) return false
  if (!(error instanceof DesktopRequestError)) return true
  // No answer from the service counts as 0, which falls outside 400–499 and so may be retried.
  const status = error.response?.status ?? 0
  return !isSessionFailure(error.code) && !(status >= 400 && status <= 499)
}

export function collaborationQueryRetryDelay(earlierFailures: number, error: unknown, random = Math.random): number {
  const askedForMs = (error instanceof DesktopRequestError && error.retryAfterMs) || 0
  const backOffMs = firstDelayMs * 2 ** earlierFailures * (1 + random() / 2)
  // The cap holds for the back-off alone, so a longer wait that the service asked for wins.
  // Without one, the first delay is 1000–1500 ms.
  return Math.max(askedForMs, Math.min(longestDelayMs, backOffMs))
}
