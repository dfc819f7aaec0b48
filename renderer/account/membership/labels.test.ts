/*
 * Checks that a time without a zone is read as UTC for a membership but as local time for an
 * invoice: 01:07 becomes 09:07 or stays 01:07.
 */
import { expect, onTestFinished, test, vi } from 'vitest'

test.each([
  ['2026-01-05T01:07:00', '2026/01/05 09:07', '2026/1/5 01:07:00'],
  ['2026-01-05T00:07:00+08:00', '2026/01/05 00:07', '2026/1/5 00:07:00'],
  ['soon', '--', '—'],
  [null, '首次使用时开始', '—'],
])('in Shanghai, %s is %s for a membership and %s for an invoice', async (time, membership, invoice) => {
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('TZ', 'Asia/Shanghai')
  // Imported only after the zone is stubbed.
  const { formatInvoiceTime, formatMembershipTime } = await import('./labels.ts')
  expect(formatMembershipTime(time)).toEqual(membership)
  expect(formatInvoiceTime(time)).toEqual(invoice)
})
