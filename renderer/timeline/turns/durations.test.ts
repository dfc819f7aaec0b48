/*
 * Checks both duration formatters on the same milliseconds, taken once as time past and once as
 * time left.
 */
import { expect, test } from 'vitest'
import { formatCountdown, formatElapsed } from './durations.ts'

test.each([
  [3_725_000, '1 小时 2 分 5 秒', '1 h 2 m 5 s'],
  [59_999, '59 秒', '0 h 1 m 0 s'],
  [-5, '0 秒', '0 h 0 m 0 s'],
])('%d ms are rounded down when past and up when left', (ms, elapsed, left) => {
  expect(formatElapsed(ms)).toEqual(elapsed)
  expect(formatCountdown(ms, 0)).toEqual(left)
})
