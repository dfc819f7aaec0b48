/*
 * Tests the adding of months and the fitting of a purchase among existing periods. The helper
 * turns short texts into periods, for the input and the expected result alike.
 */
import { expect, test } from 'vitest'
import type { Tier } from './plans.ts'
import { addMonths, type Period, withPurchase } from './schedule.ts'

const day = (monthAndDay: string) => Date.parse(`2030-${monthAndDay}T08:00Z`)

/**
 * Empty text gives an empty list, as for an account without periods.
 */
function periods(text: string): Period[] {
  return [...text.matchAll(/(\w+) (\S+)\.\.([\d-]+)/g)].map(([, tier, from = '', to = '']) => ({
    tier: tier as Tier,
    startsAt: day(from),
    endsAt: day(to),
    source: '',
  }))
}

// A day that the target month lacks becomes its last day.
test.each([
  ['2030-01-15', 1, '2030-02-15'],
  ['2030-01-31', 1, '2030-02-28'],
  ['2031-12-31', 2, '2032-02-29'],
])('%s and %i months is %s', (start, months, end) => {
  expect(addMonths(Date.parse(`${start}T23:30Z`), months)).toBe(Date.parse(`${end}T23:30Z`))
})

// In the third case lite has 21 days left on 03-11, and gets them back after pro, from 04-11 to
// 05-02.
test.each([
  ['', 'pro', 'pro 03-11..04-11'],
  ['pro 03-01..04-01', 'pro', 'pro 03-01..04-01, pro 04-01..05-01'],
  ['lite 03-01..04-01', 'pro', 'lite 03-01..03-11, pro 03-11..04-11, lite 04-11..05-02'],
  ['lite 03-11..04-11', 'pro', 'pro 03-11..04-11, lite 04-11..05-12'],
  ['ultra 03-01..04-01, lite 04-01..04-06', 'pro', 'ultra 03-01..04-01, pro 04-01..05-01, lite 05-01..05-06'],
] as const)('with "%s", %s bought on 03-11 gives %s', (ahead, tier, expected) => {
  expect(withPurchase(periods(ahead), { tier, months: 1, source: '' }, day('03-11'))).toEqual(periods(expected))
})
