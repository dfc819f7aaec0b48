/*
 * Drives the real poller and the real sync against a fake desktop, and counts how often a mock
 * task runs as time passes. Changes and presence enter as desktop events, failures as rejections
 * of the mock. The tests pin down when a run may start, what a failure postpones, and which window
 * events the sync raises in turn.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BusinessChange } from '../../../common/account/index.ts'
import { aChangePage } from '../../../common/collaboration/records.fixture.ts'
import { DesktopRequestError } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aMessengerPage, inFront } from '../messenger-page.fixture.ts'
import { startCollaborationSync } from './collaboration-sync.ts'
import { startCollaborationPoller } from './poller.ts'

/**
 * Starts a poller with a three-second interval, bound to the direct conversation `a`. Options
 * given by a test are spread last and so replace these defaults.
 */
async function aPoller(options: Parameters<typeof startCollaborationPoller>[2] = {}) {
  const { fake, raised } = await aMessengerPage()
  const task = vi.fn(async (_signal: AbortSignal) => {})
  const poller = startCollaborationPoller(task, 3000, { scope: { kind: 'direct', id: 'a' }, ...options })
  onTestFinished(startCollaborationSync(1))
  onTestFinished(poller)

  // Counts the runs of this stretch alone, so consecutive calls in a test describe consecutive
  // spans of time.
  async function runsWithin(ms: number): Promise<number> {
    const before = task.mock.calls.length
    await pass(ms)
    return task.mock.calls.length - before
  }
  // Without a change the page is the fixture's own; `more` is spread last and can override any
  // part of the event, even the page.
  function push(change?: Partial<BusinessChange>, more = {}): void {
    const page = change ? aChangePage(change) : aChangePage()
    fake.push('vrd:business-changes', {
      revision: 1,
      domain: 'collaboration',
      generation: 1,
      online: true,
      page,
      ...more,
    })
  }
  return { fake, raised, task, poller, runsWithin, push }
}

test('while the feed answers it polls once a minute, and at once for a change of its own conversation', async () => {
  const { runsWithin, push } = await aPoller()
  push()
  expect(await runsWithin(40_000)).toBe(1)
  // Three events that must not wake it: another conversation, a different revision and a different
  // domain.
  push({ entity_id: 'b' })
  push({}, { revision: 2 })
  push({}, { domain: 'drive' })
  expect(await runsWithin(1000)).toBe(0)

  push({})
  // Going offline closes the push window before the run ends, so the next wait is the plain
  // interval of 3000 ms plus up to 300 of jitter. That is why nothing runs for 2999 ms and one run
  // falls within the 301 after them.
  push(undefined, { online: false, page: undefined })
  expect(await runsWithin(40)).toBe(1)
  expect(await runsWithin(2999)).toBe(0)
  expect(await runsWithin(301)).toBe(1)
})

test('changes during a run make one more run, which `shouldPoll` cannot refuse', async () => {
  const { task, poller, runsWithin, push } = await aPoller({ shouldPoll: () => false })
  expect(await runsWithin(10_000)).toBe(0)
  // Both changes arrive while the task is running. They can only mark that another run is due, so
  // two of them still make one.
  task.mockImplementationOnce(async () => {
    push({})
    push({})
  })
  poller.refresh()
  expect(await runsWithin(200_000)).toBe(2)
})

test('a change whose run has failed is fetched later, which `shouldPoll` cannot refuse either', async () => {
  const { task, runsWithin, push } = await aPoller({ shouldPoll: () => false })
  task.mockRejectedValueOnce(new Error('malformed'))
  push({})
  expect(await runsWithin(1000)).toBe(1)
  // The failed run had been called for by a change, so the poller keeps that call and runs again
  // after the back-off, although `shouldPoll` still says no.
  expect(await runsWithin(100_000)).toBe(1)
})

// The 503 case starts at 15,000 because of the floor under server failures. The 429 has no spread,
// as the 90 seconds asked for exceed the capped wait. The last case spreads from 4500 to 5500, and
// 4499 keeps its first check clear of the lower end.
test.each([
  [new DesktopRequestError('', 'HTTP_503', { status: 503, data: '' }), 15_000, 16_500],
  [new DesktopRequestError('', 'HTTP_429', { status: 429, data: '' }, 90_000), 90_000, 90_000],
  [new Error('malformed'), 4499, 5500],
])('after a failure not even a refresh runs before its time (%#)', async (failure, earliestMs, latestMs) => {
  const { task, poller, runsWithin } = await aPoller()
  task.mockRejectedValueOnce(failure)
  await pass(50)
  poller.refresh()
  // 50 ms have already passed, so this looks until 1 ms before `earliestMs`. The next line goes on
  // to 50 ms past `latestMs`.
  expect(await runsWithin(earliestMs - 51)).toBe(0)
  expect(await runsWithin(latestMs - earliestMs + 51)).toBe(1)
})

test('a clock that is set back does not stretch the pause after a failure', async () => {
  const { task, poller, runsWithin } = await aPoller()
  task.mockRejectedValueOnce(new Error('offline'))
  await pass(50)
  // The refresh reads the rest of the pause after the clock has gone back a day. A pause counted
  // by the date would now last a day longer.
  vi.setSystemTime(Date.now() - 86_400_000)
  poller.refresh()
  expect(await runsWithin(5500)).toBeGreaterThan(0)
})

test('minimising calls the run off without counting a failure, and nothing runs until the window is back', async () => {
  const { fake, task, runsWithin } = await aPoller()
  // This run ends only when its signal is aborted, which shows that minimising is what stops it.
  task.mockImplementationOnce(signal => new Promise((_, reject) => signal.addEventListener('abort', reject)))
  await pass(50)
  fake.push('vrd:desktop-presence', { ...inFront, minimized: true })
  expect(await runsWithin(100_000)).toBe(0)
  fake.push('vrd:desktop-presence', inFront)
  // 50 ms is the ordinary delay on waking. Had the abort counted as a failure, a back-off could
  // still hold the run up.
  expect(await runsWithin(50)).toBe(1)
  expect(fake.asked('vrd:business-sync').map(asked => asked.foreground)).toEqual([true, false, true])
})

test('when the feed is back after an outage, what failed is tried again', async () => {
  const { raised, push } = await aPoller()
  // Of these five reports only the step from offline to online may raise a retry; repeated reports
  // of the same state add none.
  for (const online of [true, false, false, true, true]) push(undefined, { online })
  expect(raised('vrd:collaboration-retry')).toHaveLength(1)
})

test('a recall withdraws every picture, another change none', async () => {
  const { raised, push } = await aPoller()
  push({})
  expect(raised('vrd:media-invalidated')).toHaveLength(0)
  push({ change_kind: 'recalled', message_id: 'm1' })
  expect(raised('vrd:media-invalidated')).toHaveLength(1)
})
