/*
 * Covers the summary of both windows and the figure for a single one, including overuse, negative
 * use, a limit of 0 and a missing limit.
 */
import { expect, test } from 'vitest'
import { describeRemainingQuota, quotaRemainingPercent, quotaRemainingText } from './remaining-quota.ts'

test.each([
  [{ week: { limit: 100, used: 71 }, '5h': { limit: 3, used: 1 } }, '66% · 29%', '五小时剩余 66% · 周剩余 29%'],
  [{ '5h': { limit: 200, used: 50 }, week: { limit: 0, used: 0 } }, '75%', '五小时剩余 75%'],
  [{ '5h': { limit: 10, used: 11 }, week: { limit: 10, used: -1 } }, '0% · 100%', '五小时剩余 0% · 周剩余 100%'],
  [{ week: { used: 4 } }, undefined, undefined],
])('%j leaves %s', (windows, short, long) => {
  expect(describeRemainingQuota({ windows })).toEqual(short && { short, long })
})

test.each([
  [100, 71, 29, '29'],
  [100, 99.5, 0.5, '小于 1'],
  [100, 120, 0, '0'],
  [0, 0, 0, '0'],
])('of %d with %d used, %d percent remain, which reads %s', (limit, used, percent, text) => {
  expect(quotaRemainingPercent({ limit, used })).toEqual(percent)
  expect(quotaRemainingText({ limit, used })).toEqual(text)
})
