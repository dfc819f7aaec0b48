/*
 * Checks that sleeps end by moving the clock, without real waiting.
 */
import { expect, test, vi } from 'vitest'
import { Clock } from './clock.ts'
import { hourMs } from './durations.ts'

test('moving the clock ends the waits that it passes, and setting it back makes none longer', async () => {
  const clock = new Clock()
  const woken = vi.fn()
  const short = clock.sleep(hourMs)
  const long = clock.sleep(2 * hourMs).then(woken)

  clock.advance(hourMs)
  await short
  expect(woken).not.toHaveBeenCalled()

  // Only forward moves count for waits: 1 + 0 + 1 hours reach the two of `long`.
  clock.advance(-24 * hourMs)
  clock.advance(hourMs)
  await long
})
