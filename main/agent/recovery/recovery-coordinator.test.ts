/*
 * Tests the coordinator's timing and bookkeeping with fake timers and stubbed attempts, saves and
 * stops. The helper builds a coordinator, notes the second at which each attempt starts and keeps
 * every record passed to its default save. The tests then move the clock and compare those seconds
 * and the latest record with what the rules yield. They cover the back-off, relapses, stops,
 * failing saves and restarts.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { RecoveryRecord } from '../../../common/conversation/index.ts'
import { newId, systemClock } from '../../../lib/pure/clock.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { RecoveryCoordinator, type RecoveryCoordinatorDependencies } from './recovery-coordinator.ts'
import type { AttemptResult } from './recovery-rules.ts'

// Starting at 0 makes the noted seconds equal to the time since the test began.
beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const never = () => new Promise<never>(() => {})
const confirmed = async (): Promise<AttemptResult> => ({ confirmed: true })
const refused =
  (fields = {}) =>
  async (): Promise<AttemptResult> => ({ confirmed: false, ...fields })

/**
 * The given attempt is taken out and wrapped, so that its start is noted even when a test replaces
 * it. Other dependencies are spread last and override the defaults.
 */
function aRecovery({ attempt = confirmed, ...dependencies }: Partial<RecoveryCoordinatorDependencies> = {}) {
  const saved: RecoveryRecord[] = []
  const attemptSeconds: number[] = []
  const errors: unknown[] = []
  const coordinator = new RecoveryCoordinator({
    stored: undefined,
    clock: systemClock,
    newId,
    save: async record => void saved.push(record),
    attempt: (record, signal) => {
      attemptSeconds.push(Date.now() / 1000)
      return attempt(record, signal)
    },
    stop: async () => true,
    unsettledModelRequests: () => [],
    onError: error => errors.push(error),
    ...dependencies,
  })
  // Closing cancels the timers and aborts an attempt that a test has left hanging.
  onTestFinished(() => coordinator.close())
  const begin = (fields = {}) => coordinator.begin({ threadId: 't', turnId: 'turn-1', manual: false, ...fields })
  return { coordinator, begin, attemptSeconds, errors, last: () => saved.at(-1) }
}

// The waits of 2, 4, 8, 16 and 30 s give attempts at 2, 6, 14, 30 and 60. A hanging attempt adds
// its limit of 15 s: 2 + 15 + 4 = 21, then 21 + 15 + 8 = 44. A wait of 70 s outweighs the
// back-off, and after 142 the next attempt would fall at 212, past the deadline of 180.
test.each<[string, Partial<RecoveryCoordinatorDependencies>, number[], Partial<RecoveryRecord>]>([
  ['succeeds', {}, [2], { phase: 'recovered', cancelPending: false, generation: 1 }],
  ['throws', { attempt: () => Promise.reject(new Error()) }, [2, 6, 14, 30, 60], { reason: '重连次数已用完' }],
  ['is told to wait', { attempt: refused({ retryAfterMs: 70_000 }) }, [2, 72, 142], { reason: '恢复时间已用完' }],
  ['fails for good', { attempt: refused({ permanent: true }) }, [2], { reason: '此任务暂不能自动恢复', generation: 2 }],
  ['hangs', { attempt: never }, [2, 21, 44, 75, 120], { reason: '重连次数已用完', stopConfirmed: true }],
  [
    'hangs, like its stop',
    { attempt: never, stop: never },
    [2],
    { reason: '执行状态仍待确认', stopConfirmed: false, cancelPending: true },
  ],
])('an attempt that %s', async (_, dependencies, seconds, outcome) => {
  const { begin, attemptSeconds, last } = aRecovery(dependencies)
  await begin()
  // The second call must change nothing, as a recovery is already under way; the generation stays
  // 1.
  await begin()
  await pass(300)
  expect(attemptSeconds).toEqual(seconds)
  expect(last()).toMatchObject({ phase: 'failed', ...outcome })
})

// The recovery is confirmed at 2 s. A break 29 s later in the same turn is a relapse and keeps the
// id and the count of 1. At exactly 30 s, or in another turn, a new recovery starts from 0.
test.each([
  [29, 'turn-1', 1],
  [30, 'turn-1', 0],
  [1, 'turn-2', 0],
])('a break %i s after the recovery, in %s, starts with %i attempts made', async (seconds, turnId, attempt) => {
  const { begin, last } = aRecovery()
  await begin()
  await pass(2 + seconds)
  const first = last()
  await begin({ turnId })
  expect(last()).toMatchObject({ phase: 'waiting', attempt, generation: 2 })
  expect(last()?.id === first?.id).toBe(attempt > 0)
})

test('a stop aborts the attempt, its late success changes nothing, and only the user begins again', async () => {
  const late = deferred<AttemptResult>()
  let aborted = false
  const modelRequests = [{ id: 'r1', sequence: 3 }]
  const { coordinator, begin, last } = aRecovery({
    // The list is empty once the attempt is aborted. The record must still keep r1, because an
    // empty list doesn't replace the saved one.
    unsettledModelRequests: () => (aborted ? [] : modelRequests),
    attempt: (_, signal) => {
      signal.addEventListener('abort', () => (aborted = true))
      return late.promise
    },
  })
  await begin()
  await pass(3)
  await coordinator.cancel()
  late.resolve({ confirmed: true })
  // An automatic begin for the turn that was stopped is refused, so the generation stays at 2.
  await begin()
  await pass(60)
  expect(aborted).toBe(true)
  expect(last()).toMatchObject({ phase: 'cancelled', generation: 2, cancelPending: true, modelRequests })

  // Confirming the stop clears cancelPending, so the manual recovery need not wait for a
  // cancellation, though it still carries the old requests.
  await coordinator.confirmStopped()
  await begin({ manual: true })
  expect(last()).toMatchObject({ phase: 'waiting', generation: 3, cancelPending: false, modelRequests })
})

test('stopping or quitting after a recovery leaves it recovered, and the next break is recovered too', async () => {
  const { coordinator, begin, last } = aRecovery()
  await begin()
  await pass(60)
  await coordinator.cancel()
  expect(last()).toMatchObject({ phase: 'recovered', cancelPending: false })

  await begin({ turnId: 'turn-2' })
  await pass(2)
  expect(last()).toMatchObject({ phase: 'recovered', turnId: 'turn-2' })
})

// Whether the stop was confirmed doesn't matter to a later turn. A break without a turn id can't
// be shown to be a later one, so it is barred like turn-1 itself.
test.each([
  ['turn-2', true, 'recovered'],
  ['turn-2', false, 'recovered'],
  ['turn-1', true, 'cancelled'],
  [null, true, 'cancelled'],
])('after a stop in turn-1, a break in %s (stop confirmed: %s) ends as %s', async (turnId, isConfirmed, phase) => {
  const { coordinator, begin, last } = aRecovery()
  await begin()
  await coordinator.cancel()
  if (isConfirmed) await coordinator.confirmStopped()
  await begin({ turnId })
  await pass(2)
  expect(last()?.phase).toBe(phase)
})

test('a stop during the first save is not undone by it', async () => {
  const disk = deferred()
  const { coordinator, begin, attemptSeconds } = aRecovery({ save: () => disk.promise })
  // Both calls run up to their pending save before the disk resolves. begin then finds its record
  // cancelled and sets no timer.
  const both = [begin(), coordinator.cancel()]
  disk.resolve()
  await Promise.all(both)
  await pass(60)
  expect(coordinator.snapshot?.phase).toBe('cancelled')
  expect(attemptSeconds).toEqual([])
})

test('nothing is attempted that could not be written down', async () => {
  const full = new Error('ENOSPC')
  const { coordinator, begin, attemptSeconds, errors } = aRecovery({
    // The first save succeeds, so the timer is set; the one that marks the attempt as 'checking'
    // fails before the attempt is made.
    save: async ({ phase }) => (phase === 'waiting' ? undefined : Promise.reject(full)),
  })
  await begin()
  await pass(60)
  expect(attemptSeconds).toEqual([])
  // Saving the failure is refused too, but that second error is swallowed, so only one is
  // reported.
  expect(errors).toEqual([full])
  expect(coordinator.snapshot).toMatchObject({ reason: '恢复状态无法保存，自动恢复已停止', stopConfirmed: true })
})

// The clock reads 0 at the restart. A wait until 7000 is served in full, while a record caught in
// 'checking' has no wait left and is tried at once. With the clock set back, the rest would be
// 86,404 s, longer than the recovery's 180 s, so it becomes 0. A deadline 200 s after the start is
// unsound: the counts are reset to 0, and ending the recovery makes the generation 1.
test.each<[Partial<RecoveryRecord>, number[], Partial<RecoveryRecord>]>([
  [{ phase: 'waiting', nextAt: 7000 }, [7], { phase: 'recovered', attempt: 3 }],
  [{}, [0], { phase: 'recovered', generation: 4 }],
  // The clock was set back by a day meanwhile.
  [{ phase: 'waiting', startedAt: 86_400_000, nextAt: 86_404_000, deadline: 86_580_000 }, [0], { phase: 'recovered' }],
  [{ attempt: 5 }, [], { reason: '重连次数已用完' }],
  [{ startedAt: -180_000, deadline: 0 }, [], { reason: '恢复时间已用完' }],
  [{ deadline: 200_000 }, [], { reason: '恢复记录不完整，已停止自动恢复', generation: 1 }],
  [{ phase: 'failed' }, [], { phase: 'failed', generation: 4 }],
])('after a restart, a stored record with %j', async (fields, seconds, outcome) => {
  const stored: RecoveryRecord = {
    id: 'r',
    threadId: 't',
    turnId: null,
    manual: false,
    phase: 'checking',
    generation: 4,
    attempt: 2,
    startedAt: 0,
    deadline: 180_000,
    ...fields,
  }
  const { coordinator, attemptSeconds } = aRecovery({ stored })
  await coordinator.restore()
  await pass(60)
  expect(attemptSeconds).toEqual(seconds)
  expect(coordinator.snapshot).toMatchObject(outcome)
})
