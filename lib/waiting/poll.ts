import { setTimeout as sleep } from 'node:timers/promises'

interface PollOptions {
  everyMs: number
  limitMs: number
}

/** Asks at least once, until the probe says yes or the limit has passed. For what another process does unannounced. */
export async function poll(
  probe: () => boolean | Promise<boolean>,
  { everyMs, limitMs }: PollOptions,
): Promise<boolean> {
  const deadline = performance.now() + limitMs
  while (!(await probe())) {
    if (performance.now() >= deadline) return false
    await sleep(everyMs)
  }
  return true
}
