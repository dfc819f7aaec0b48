/*
 * Checks with fake timers that the wait returns the work's own end if that comes first, and
 * nothing otherwise.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { within } from './within.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('work that ends in time, well or badly, leaves no timer behind', async () => {
  expect(await within(10, Promise.resolve('done'))).toBe('done')
  await expect(within(10, Promise.reject(new Error('failed')))).rejects.toThrow('failed')
  // Both ways of ending must clear the timer, as neither let it fire.
  expect(vi.getTimerCount()).toBe(0)
})

test('work that takes too long gives nothing, exactly at the limit', async () => {
  const ended = vi.fn()
  // This work never settles, so only the timer can decide the race.
  void within(10, new Promise(() => {})).then(ended)

  await vi.advanceTimersByTimeAsync(9)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalledWith(undefined)
})
