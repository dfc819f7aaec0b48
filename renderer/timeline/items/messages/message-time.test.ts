/*
 * Checks both time formats as the day, month and year of sending move away from the present.
 */
import { expect, test } from 'vitest'
import { formatMessageTime, relativeTime } from './message-time.ts'

test.each([
  ['2026-03-05T09:07', '2026-03-05T18:00', '09:07', '09:07'],
  ['2026-03-05T09:07', '2026-03-20T10:00', '2026-03-05 09:07', '5日 09:07'],
  ['2026-03-05T09:07', '2026-07-05T10:00', '2026-03-05 09:07', '3月5日 09:07'],
  ['2026-03-05T09:07', '2027-03-05T10:00', '2026-03-05 09:07', '2026年3月5日 09:07'],
  ['never', '2026-03-05T18:00', '', ''],
])('%s, seen at %s, is %j under a message and %j in a list', (sent, seen, underMessage, inList) => {
  // Dates written without an offset are read as local time, so the results hold in any time zone.
  // `never` parses to NaN.
  const times = [Date.parse(sent), Date.parse(seen)] as const
  expect(formatMessageTime(...times)).toEqual(underMessage)
  expect(relativeTime(...times)).toEqual(inList)
})
