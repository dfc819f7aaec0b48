/*
 * Checks which times `firstDueFrom` gives for a schedule, from a given moment on. Each row changes
 * a few fields of a schedule that starts on Monday 7 January 2030 at 09:00 UTC, and the loop asks
 * again and again until it has three times or there are no more.
 */
import { expect, test } from 'vitest'
import { aPlanConfig } from '../../../common/plans/plans.fixture.ts'
import type { Schedule } from './plan-config.ts'
import { firstDueFrom } from './schedule.ts'

/**
 * In Berlin 02:30 is skipped on 31 March 2030 and comes twice on 27 October.
 */
const berlin = { time_zone: 'Europe/Berlin', local_time: '02:30', repeat: 'daily' } as const
const window = { mode: 'window', end_date: '2030-01-07', end_time: '09:20', interval_minutes: 10 } as const

test.each<[string, Partial<Schedule>, string, string[]]>([
  ['once', {}, '01-01T00:00', ['01-07T09:00']],
  ['once, when it is past', {}, '01-07T09:01', []],
  ['without a time', { local_time: null }, '01-01T00:00', []],
  ['on an event', { trigger: 'event' }, '01-01T00:00', []],
  ['weekly', { repeat: 'weekly' }, '01-08T00:00', ['01-14T09:00', '01-21T09:00', '01-28T09:00']],
  ['workdays', { repeat: 'workdays' }, '01-11T09:00', ['01-11T09:00', '01-14T09:00', '01-15T09:00']],
  ['a skipped time', berlin, '03-30T00:00', ['03-30T01:30', '03-31T01:30', '04-01T00:30']],
  ['a repeated time', berlin, '10-26T00:00', ['10-26T00:30', '10-27T00:30', '10-28T01:30']],
  ['a window, without its end', window, '01-01T00:00', ['01-07T09:00', '01-07T09:10']],
  ['a window that has begun', window, '01-07T09:03', ['01-07T09:10']],
])('the times of a plan: %s', (_name, fields, from, expected) => {
  const { schedule } = aPlanConfig({
    schedule: { start_date: '2030-01-07', local_time: '09:00', time_zone: 'UTC', ...fields },
  })
  const times: string[] = []
  // The next search starts a millisecond after the last hit, or it would find the same time again.
  // The limit of three ends repeating schedules.
  for (
    let at = firstDueFrom(schedule, Date.parse(`2030-${from}Z`));
    at && times.length < 3;
    at = firstDueFrom(schedule, at + 1)
  ) {
    // Keeps month to minute: `2030-01-07T09:00:00.000Z` becomes `01-07T09:00`.
    times.push(new Date(at).toISOString().slice(5, 16))
  }
  expect(times).toEqual(expected)
})
