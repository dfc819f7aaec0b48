/*
 * Checks that the cooldown follows the clock and not the number of ticks, by shifting the time
 * before a single tick.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ViewTimers } from '../../base/index.ts'
import { CodeCooldown } from './code-cooldown.ts'

// After the leap 60 - 30 - 1 = 29 seconds are left; a clock set back by a day ends the wait.
test.each([
  ['runs on', 0, [60, 59]],
  ['leaps ahead, as after a sleep', 30_000, [60, 29]],
  ['is set back', -86_400_000, [60, 0]],
])('the seconds that are shown when the clock %s', (_, leapMs, expected) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const shown: number[] = []
  new CodeCooldown(new ViewTimers(new AbortController().signal), seconds => shown.push(seconds)).begin(60)
  vi.setSystemTime(Date.now() + leapMs)
  vi.advanceTimersByTime(1000)
  expect(shown).toEqual(expected)
})
