/*
 * Works out how long a poller waits, both between ordinary runs and after failures. One push
 * window, shared by the whole module, remembers that the change feed was lately online. While it
 * is open ordinary polls slow down, but retry delays take no notice of it.
 */
import { systemClock } from '../../../lib/pure/clock.ts'
import { Cooldown } from '../../../lib/pure/waiting/cooldown.ts'
import { DesktopRequestError } from '../../base/index.ts'
import { isServerOrNetworkFailure } from '../service/failures.ts'

const pushWindowMs = 45_000
const slowestMs = 60_000
const serverRetryMs = 15_000
const otherRetryMs = 5000

/**
 * Each online report opens a fresh window, so 45 seconds without one bring the pollers back to
 * their own interval. An offline report does so at once.
 */
let pushWindow: Cooldown | undefined

/** While the change feed answers, polls are only a safety net. */
export const collaborationPushWindow = {
  isOpen: () => pushWindow?.isRunning === true,
  set(isFeedOnline: boolean): void {
    pushWindow = isFeedOnline ? new Cooldown(systemClock, pushWindowMs) : undefined
  },
}

/** The jitter keeps the screens' pollers from firing together. */
export function pollDelay(intervalMs: number): number {
  const delayMs = collaborationPushWindow.isOpen() ? Math.max(slowestMs, intervalMs) : intervalMs
  return delayMs + Math.random() * Math.min(500, intervalMs / 10)
}

export function collaborationRetryDelay(failures: number, error: unknown): number {
  const askedForMs = (error instanceof DesktopRequestError && error.retryAfterMs) || 0
  const [baseMs, leastMs] = isServerOrNetworkFailure(error) ? [serverRetryMs, serverRetryMs] : [otherRetryMs, 0]
  // The second server failure in a row gives 15,000 × 2 × 0.9 to 1.1, so 27 to 33 seconds. The
  // first would give 13.5 to 16.5, which `leastMs` lifts to at least 15. The one-minute cap binds
  // the computed wait but not `askedForMs`: a server that asks for 90 seconds gets them.
  return Math.max(askedForMs, leastMs, Math.min(slowestMs, baseMs * 2 ** (failures - 1) * (0.9 + 0.2 * Math.random())))
}
