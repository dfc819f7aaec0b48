/*
 * Drives the filing store with fake timers and a desktop whose answers the test holds back, so
 * that a retry can be placed to the millisecond. Each case starts a filing, settles the held calls
 * by hand, lets time pass and counts what was asked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { ErrorFiling } from './error-filing.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function aFiling(message = '项目读取失败。') {
  const fake = new FakeDesktop()
  const calls = fake.hold('vrd:report-error')
  const filing = new ErrorFiling(fake.desktop, { id: 'report-1', message })
  return { fake, calls, filing, end: filing.start() }
}

test('sends the same report every 15 s until the desktop has a final answer', async () => {
  const { fake, calls, filing } = aFiling('长'.repeat(65_537))
  calls[0]?.reject(new DesktopError('REPORT_UNAVAILABLE', '错误记录将在登录后上报。'))
  await vi.advanceTimersByTimeAsync(14_999)
  expect(calls.length).toBe(1)
  expect(filing.state.statusText).toBe('错误记录待上报')

  // One more millisecond completes the 15,000 since the first answer, which is when the second
  // call has to appear.
  await vi.advanceTimersByTimeAsync(1)
  calls[1]?.resolve({ id: 'report-1', status: 'queued' })
  await vi.advanceTimersByTimeAsync(15_000)
  calls[2]?.resolve({ id: 'report-1', status: 'sent' })
  await vi.runAllTimersAsync()
  expect(filing.state.statusText).toBe('错误记录已上报')
  // The text of 65,537 characters goes out one shorter, and the retries repeat the same id and
  // text.
  expect(fake.asked('vrd:report-error')).toEqual(Array(3).fill({ id: 'report-1', message: '长'.repeat(65_536) }))
})

test.each([
  ['rejected', false],
  ['disabled', false],
  ['queued', true],
] as const)('sends nothing more after "%s" (notice gone: %s)', async (status, gone) => {
  const { calls, end } = aFiling()
  // Ending the store before the answer arrives must keep even "queued" from leading to a retry.
  if (gone) end()
  calls[0]?.resolve({ id: 'report-1', status })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(calls).toHaveLength(1)
})
