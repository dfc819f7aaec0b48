/*
 * Drives the reporter with a hand-set clock and compares what is stored with what is pushed.
 */
import { expect, test, vi } from 'vitest'
import { DesktopState } from './desktop-state.ts'
import { createStorageProgressReporter } from './storage-progress-reporter.ts'

test('mere counting is pushed ten times a second at most, even when the clock jumps back', () => {
  let now = 0
  const state = new DesktopState()
  const push = vi.fn()
  const report = createStorageProgressReporter({ state, push, clock: { now: () => now } })

  // 5050 and 5099 fall within 100 ms of 5000, and 5100 doesn't. 1000 is 4100 away, 1001 is too
  // close, and 1002 passes as the last of 7.
  for (const [index, time] of [5000, 5050, 5099, 5100, 1000, 1001, 1002].entries()) {
    now = time
    report({ phase: 'restoring', group: 'drafts', completed: index + 1, total: 7 })
    expect(state.localStorageProgress.completed).toBe(index + 1)
  }

  expect(push.mock.calls.map(([, progress]) => progress.completed)).toEqual([1, 4, 5, 7])
})
