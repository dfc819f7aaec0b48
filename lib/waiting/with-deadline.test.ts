/*
 * Checks that the signal handed to the work aborts by time-out or by a given signal, and that the
 * reason tells which it was.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { collectGarbage } from '../../tests/support/machine/collect-garbage.ts'
import { unlessAborted } from './unless-aborted.ts'
import { withDeadline } from './with-deadline.ts'

/**
 * Never settles by itself, so only the signal can end it.
 */
const endless = (signal: AbortSignal) => unlessAborted(new Promise<never>(() => {}), signal)

test('the time-out is kept, also after a garbage collection', async () => {
  const work = withDeadline({ timeoutMs: 1, signals: [new AbortController().signal] }, async signal => {
    await collectGarbage()
    return endless(signal)
  })
  await expect(work).rejects.toMatchObject({ name: 'TimeoutError' })
})

test('work that shows signs of life isn’t cut off', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const work = withDeadline({ timeoutMs: 10 }, async (signal, restart) => {
    for (const _step of [1, 2, 3]) {
      // Each step stops 1 ms short of the limit. Three steps make 27 ms, which the work survives
      // only because every restart sets the timer back to 10.
      await vi.advanceTimersByTimeAsync(9)
      signal.throwIfAborted()
      restart()
    }
    // No restart comes in between this time, so the full 10 ms pass and the signal aborts.
    await vi.advanceTimersByTimeAsync(10)
    signal.throwIfAborted()
  })
  await expect(work).rejects.toMatchObject({ name: 'TimeoutError' })
})

test('each of the given signals ends the work with its own reason', async () => {
  const quiet = new AbortController()
  const stop = new AbortController()
  const work = withDeadline({ signals: [quiet.signal, undefined, stop.signal] }, endless)
  stop.abort('enough')
  await expect(work).rejects.toBe('enough')
  // This signal has aborted already, so the call rejects before the work starts.
  await expect(withDeadline({ signals: [stop.signal] }, endless)).rejects.toBe('enough')
})
