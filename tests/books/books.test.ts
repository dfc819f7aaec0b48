import { expect, test } from 'vitest'
import { randomRuns } from './random-runs.ts'

test('the books balance after 50 random runs of rival clients, with kills of the services', async () => {
  const { broken, complaints, kills, orders, paidOrders, redemptions, claims } = await randomRuns(50, 18)
  expect({ broken, complaints, kills }).toEqual({ broken: [], complaints: '', kills: 10 })
  // Every outcome has occurred, or the audit had nothing to look at.
  expect(Math.min(paidOrders, orders - paidOrders, redemptions, claims)).toBeGreaterThan(10)
})
