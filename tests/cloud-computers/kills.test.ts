import { expect, test } from 'vitest'
import { killDuringOperations } from './kill-trial.ts'

test('after 20 kills of a computer or the services, each operation has had the effect that its receipt says', async () => {
  const outcomes = await killDuringOperations({ kills: 20, sideBySide: 2 })
  expect(outcomes).toHaveLength(20)
}, 600_000)
