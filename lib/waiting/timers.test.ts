/*
 * Applies each arrangement to fresh timers and counts the actions within 35 ms of fake time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Timers } from './timers.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each<[string, (timers: Timers, action: () => void) => void, number]>([
  ['a delay fires once', (timers, action) => timers.after(10, action), 1],
  ['an interval fires again', (timers, action) => timers.every(10, action), 3],
  ['a cancelled timer never fires', (timers, action) => timers.every(10, action)(), 0],
  [
    'closing ends running timers and refuses late ones',
    (timers, action) => {
      timers.every(10, action)
      timers.close()
      // A timer asked for after the close is cancelled as soon as it is kept.
      timers.after(10, action)
    },
    0,
  ],
])('%s', (_, arrange, calls) => {
  const action = vi.fn()
  arrange(new Timers(), action)
  // An interval of 10 ms fires at 10, 20 and 30, hence three calls; a delay fires at 10 only.
  vi.advanceTimersByTime(35)
  expect(action).toHaveBeenCalledTimes(calls)
})
