/*
 * Moves a hand-set clock after the start: the minute is over at exactly 60,000 ms, and also once
 * the clock goes back.
 */
import { expect, test } from 'vitest'
import { Cooldown } from './cooldown.ts'

test.each([
  [0, true],
  [59_999, true],
  [60_000, false],
  [-86_400_000, false],
])('a minute’s cooldown runs after the clock has moved by %i ms: %s', (movedMs, isRunning) => {
  let now = 1_700_000_000_000
  const cooldown = new Cooldown({ now: () => now }, 60_000)
  now += movedMs
  expect(cooldown.isRunning).toBe(isRunning)
})
