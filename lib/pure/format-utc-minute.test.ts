/*
 * Checks that a service's time without a zone is read as UTC, and that it is shown on the clock
 * the computer has at that moment.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { formatUtcMinute } from './format-utc-minute.ts'

test('a time without a zone is UTC', () => {
  const shown = formatUtcMinute('2026-03-01T16:30:00Z', '')
  // Half past four in the afternoon UTC is already the 2nd from UTC+7:30 eastwards, so both days
  // pass wherever the test runs.
  expect(shown).toMatch(/^2026\/03\/0[12] \d\d:\d\d$/)
  expect(['2026-03-01T16:30:00', '2026-03-02T00:30:00+08:00'].map(time => formatUtcMinute(time, ''))).toEqual([
    shown,
    shown,
  ])
})

test('a time follows the computer into another time zone', () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  const zones = ['Asia/Shanghai', 'Europe/London', 'Europe/Berlin']
  const shown = zones.map(zone => {
    vi.stubEnv('TZ', zone)
    return ['2026-01-01T12:00:00Z', '2026-07-01T12:00:00Z'].map(time => formatUtcMinute(time, '').slice(-5))
  })
  expect(shown).toEqual([
    ['20:00', '20:00'],
    ['12:00', '13:00'],
    ['13:00', '14:00'],
  ])
})
