/*
 * Runs `RecoveryPace` on a clock that the test moves by hand.
 */
import { expect, test } from 'vitest'
import { RecoveryPace } from './recovery-pace.ts'

test('a page that keeps dying is brought back ever more slowly, and at once after a quiet time', () => {
  let now = 1e9
  const pace = new RecoveryPace({ now: () => now })
  const delays = Array.from({ length: 10 }, () => {
    const delay = pace.nextDelayMs()
    // Steps reach at most 15,500 ms, too short for losses to be forgotten, so no delay falls back
    // to 0.
    now += delay + 500
    return delay
  })
  expect(delays).toEqual(delays.toSorted((a, b) => a - b))
  expect(delays[0]).toBe(0)
  expect(delays.at(-1)).toBe(15_000)
  now += 3_600_000
  expect(pace.nextDelayMs()).toBe(0)
})
