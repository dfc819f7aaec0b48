/*
 * Runs the scheduler on fake time, with a write that either notes the time or stays open until the
 * test settles it. The first test covers the timers behind schedule, the second the waiters behind
 * flush.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Deferred, deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../../base/page.fixture.ts'
import { DraftWriteScheduler } from './draft-write-scheduler.ts'

function aScheduler(write: () => Promise<void>) {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const onError = vi.fn()
  return { onError, scheduler: new DraftWriteScheduler({ write, onError }) }
}

test('unbroken typing is written every two seconds, and soon after the last key', async () => {
  const times: number[] = []
  const { scheduler } = aScheduler(async () => void times.push(Date.now()))
  for (let key = 0; key < 50; key++) {
    scheduler.schedule()
    await pass(100)
  }
  await pass(5000)
  await scheduler.flushPending()

  // The first key sets the long timer for 2000, and the key after that write sets it for 4000. The
  // last key falls at 4900, so the quiet timer fires at 5250. The closing flush finds nothing
  // unsaved and adds no fourth time.
  expect(times).toEqual([2000, 4000, 5250])
})

test('a flush waits for a write that began after it, and a failed one is told once and made up for', async () => {
  const writes: Deferred<void>[] = []
  const { scheduler, onError } = aScheduler(() => {
    const write = deferred()
    writes.push(write)
    return write.promise
  })
  // The first flush starts a write for version 1. The other two raise the version to 3 while it
  // runs, so one second write serves both, and its failure rejects both.
  const outcomes = Promise.allSettled([scheduler.flush(), scheduler.flush(), scheduler.flush()])
  writes[0]?.resolve()
  await pass()
  writes[1]?.reject(new Error('Disk full'))

  expect((await outcomes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected'])
  expect(writes.length).toBe(2)
  expect(onError.mock.calls.length).toBe(1)
  const madeUp = scheduler.flushPending()
  writes[2]?.resolve()
  await madeUp
  expect(writes).toHaveLength(3)
})
