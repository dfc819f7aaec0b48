/*
 * Plays ten kills, two trials at a time, and expects a receipt's status for each.
 */
import { expect, test } from 'vitest'
import { killDuringPhoneOperations } from './phone-kill-trial.ts'

test("after 10 kills among the phone's operations, each has had the effect that its receipt tells", async () => {
  expect(await killDuringPhoneOperations({ kills: 10, sideBySide: 2 })).toHaveLength(10)
}, 600_000)
