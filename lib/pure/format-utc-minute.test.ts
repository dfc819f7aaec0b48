import { expect, test } from 'vitest'
import { formatUtcMinute } from './format-utc-minute.ts'

test('a time without a zone is UTC', () => {
  const shown = formatUtcMinute('2026-03-01T16:30:00Z', '')
  expect(shown).toMatch(/^2026\/03\/0[12] \d\d:\d\d$/)
  expect(['2026-03-01T16:30:00', '2026-03-02T00:30:00+08:00'].map(time => formatUtcMinute(time, ''))).toEqual([
    shown,
    shown,
  ])
})
