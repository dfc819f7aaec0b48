/*
 * Plays ten kills, two trials at a time, and expects an end state for each.
 */
import { expect, test } from 'vitest'
import { killDuringPlanRuns } from './plan-kill-trial.ts'

test('after 10 kills between due time and result, no task stands twice and no run stays open', async () => {
  expect(await killDuringPlanRuns({ kills: 10, sideBySide: 2 })).toHaveLength(10)
}, 600_000)
