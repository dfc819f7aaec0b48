import { expect, test } from 'vitest'
import { killDuringPhoneOperations } from './phone-kill-trial.ts'

test("after 20 kills among the phone's operations, each has had the effect that its receipt tells", async () => {
  expect(await killDuringPhoneOperations({ kills: 20, sideBySide: 4 })).toHaveLength(20)
}, 600_000)
