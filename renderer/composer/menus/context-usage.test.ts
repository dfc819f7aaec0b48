/*
 * Checks rounding, the cap at 100 and the input that is refused.
 */
import { expect, test } from 'vitest'
import { contextUsagePercent } from './context-usage.ts'

// 1 of 300 is 0.33%, 2 of 300 is 0.67%.
test.each([
  [0, 300, 0],
  [1, 300, 0],
  [2, 300, 1],
  [400, 300, 100],
  [1, 0, undefined],
  [-1, 300, undefined],
  [1.5, 300, undefined],
])('%d of %d tokens are %s percent', (used, window, percent) => {
  expect(contextUsagePercent({ used, window })?.percent).toBe(percent)
})
