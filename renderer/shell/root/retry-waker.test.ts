/*
 * Runs the waker on a fake clock and compares the times at which its attempts began with a table.
 * Each case may script outcomes, a wake and a disposal.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { asErrorCode } from '../../../common/errors/index.ts'
import { createRetryWaker } from './retry-waker.ts'

// Starting at 0 lets `Date.now()` read as the time since the waker was made.
beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

/**
 * Delays count from the end of a call: 1000 + 100 + 3000 = 4100, and 4100 + 100 + 8000 = 12,200.
 */
const callTakesMs = 100

test.each([
  { when: 'the network stays away', attempts: [1000, 4100, 12_200] },
  { when: 'the second attempt succeeds', outcomes: ['CONNECTION_RESET', 'ok'], attempts: [1000, 4100] },
  { when: 'the failure is final', outcomes: ['SESSION_INVALID'], attempts: [1000] },
  { when: 'the call throws', outcomes: ['throw'], attempts: [1000] },
  { when: 'woken while waiting', wakeAt: 2000, attempts: [1000, 2500, 5600, 13_700] },
  { when: 'woken during an attempt', wakeAt: 1050, attempts: [1000, 1600, 4700, 12_800] },
  { when: 'woken during a success', outcomes: ['ok'], wakeAt: 1050, attempts: [1000] },
  { when: 'woken after the end', wakeAt: 20_000, attempts: [1000, 4100, 12_200, 20_500, 23_600, 31_700] },
  { when: 'disposed during an attempt', disposeAt: 4150, wakeAt: 5000, attempts: [1000, 4100], followUps: 1 },
])('tries at $attempts when $when', async ({ outcomes = [], wakeAt, disposeAt, attempts, followUps }) => {
  const began: number[] = []
  const after = vi.fn(() => Promise.reject(new Error('a follow-up that fails changes nothing')))
  const waker = createRetryWaker(async () => {
    // `push` returns the new length, so one less is this attempt's index. Attempts beyond the
    // scripted outcomes fail in a way that passes.
    const code = outcomes[began.push(Date.now()) - 1] ?? 'NETWORK_UNAVAILABLE'
    await new Promise(resolve => setTimeout(resolve, callTakesMs))
    if (code === 'throw') throw new Error('no bridge')
    return code === 'ok' ? { ok: true, value: null } : { ok: false, code: asErrorCode(code), message: '' }
  }, after)
  if (wakeAt) setTimeout(waker.wake, wakeAt)
  if (disposeAt) setTimeout(waker.dispose, disposeAt)

  await vi.runAllTimersAsync()
  expect(began).toEqual(attempts)
  // Disposal at 4150 falls within the second attempt, whose follow-up is then skipped: two
  // attempts, one follow-up.
  expect(after).toHaveBeenCalledTimes(followUps ?? attempts.length)
})
