export interface Deadline {
  timeoutMs?: number
  signals?: readonly (AbortSignal | undefined)[]
}

/**
 * Runs work under one signal that follows the given ones and the time-out, which begins anew whenever the work calls
 * `restart`. `AbortSignal.any` would be shorter, but on Node 20 it lets a time-out be collected before it fires, and
 * leaves a trace of every request on a long-lived signal.
 */
export async function withDeadline<T>(
  { timeoutMs, signals = [] }: Deadline,
  work: (signal: AbortSignal, restart: () => void) => Promise<T>,
): Promise<T> {
  for (const signal of signals) signal?.throwIfAborted()
  const controller = new AbortController()
  const follow = () => controller.abort(signals.find(signal => signal?.aborted)?.reason)
  const expire = () => controller.abort(new DOMException('The request timed out', 'TimeoutError'))
  const timer = timeoutMs === undefined ? undefined : setTimeout(expire, timeoutMs).unref()
  for (const signal of signals) signal?.addEventListener('abort', follow)
  try {
    return await work(controller.signal, () => void timer?.refresh())
  } finally {
    clearTimeout(timer)
    for (const signal of signals) signal?.removeEventListener('abort', follow)
  }
}
