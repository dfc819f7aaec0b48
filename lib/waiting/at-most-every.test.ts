/*
 * Drives the throttle with fake timers through one burst of calls.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { atMostEvery } from './at-most-every.ts'
import { Timers } from './timers.ts'

test('the first call acts at once, and the last of a burst is not lost', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const action = vi.fn()
  const call = atMostEvery(16, new Timers(), action)
  for (let count = 0; count < 5; count++) call()
  expect(action).toHaveBeenCalledTimes(1)
  // Calls two to five become one action at 16 ms. That action starts another rest, which ends at
  // 32 ms with nothing wanted.
  vi.advanceTimersByTime(100)
  expect(action).toHaveBeenCalledTimes(2)
})
