/*
 * Checks memberships, quota windows and refresh cards mainly through their HTTP routes, while
 * charges, rewards and cards are added directly on the office's objects. Each test starts its own
 * services and moves their clock forward, so months pass without waiting.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { aClient } from '../client.fixture.ts'
import { dayMs, hourMs } from '../store/durations.ts'
import { freeStorageBytes, plans } from './plans.ts'

test('profile, quota and storage follow the periods, until the last has ended', async () => {
  const services = await startServices()
  const { memberships } = services.office
  const { id, call } = aClient(services, services.addAccount())
  // Reads the profile, the weekly limit and the storage limit together, to show that they agree on
  // the plan.
  const standing = async () => [
    memberships.profileFields(id).membership_tier,
    (await call('GET usage/limits')).windows.week?.limit,
    memberships.storageLimitBytes(id),
  ]
  // The new account already has a lite month, so the reward is scheduled behind it.
  memberships.addReward(id, { tier: 'plus', months: 1, source: 'test' })
  expect(await call('GET subscriptions/current')).toMatchObject({
    active: { tier_rank: 1 },
    scheduled: [{ tier_rank: 2 }],
  })

  // No month is longer than 31 days, so after 32 lite has ended and plus is in force. The 31 more
  // make 63, past any two months in a row.
  services.advanceClock(32 * dayMs)
  expect(await standing()).toEqual(['plus', plans.plus.tokens.week, plans.plus.storageBytes])
  services.advanceClock(31 * dayMs)
  expect(await standing()).toEqual(['free', undefined, freeStorageBytes])
})

test('a window opens at first use, keeps its reset time, and then empties all at once', async () => {
  const services = await startServices()
  const { id, call } = aClient(services)
  const fiveHours = async () => (await call('GET usage/limits')).windows['5h']
  expect(await fiveHours()).toMatchObject({ used: 0, reset_at: null })
  services.office.quotas.charge(id, 10)
  const { reset_at } = await fiveHours()

  services.advanceClock(4 * hourMs)
  services.office.quotas.charge(id, 5)
  expect(await fiveHours()).toMatchObject({ used: 15, reset_at })
  // Four hours and one reach the reset time, so the 5 tokens go along with the 10, though they
  // were charged only an hour ago.
  services.advanceClock(hourMs)
  expect(await fiveHours()).toMatchObject({ used: 0, reset_at: null })
})

test('a card refills its own window, once, and only as it was previewed', async () => {
  const services = await startServices()
  const { id, call, outcome } = aClient(services)
  const card = `POST benefits/cards/${services.office.refreshCards.add(id, '5h', Date.now() + dayMs)}`
  // Each call takes a fresh preview and a new request id, and so stands for a separate
  // confirmation.
  const confirm = async () => ({ revision: (await call(`${card}/preview`)).revision, request_id: randomUUID() })
  expect(await call(`${card}/preview`)).toMatchObject({ can_redeem: false })
  expect(await outcome(`${card}/redeem`, await confirm())).toBe('409 CARD_NOT_REDEEMABLE')
  expect(await aClient(services, services.addAccount()).outcome(`${card}/preview`)).toBe('404 CARD_NOT_FOUND')

  services.office.quotas.charge(id, 10)
  // Holds the revision from before the next charge, which makes it out of date.
  const stale = await confirm()
  services.office.quotas.charge(id, 1)
  expect(await outcome(`${card}/redeem`, stale)).toBe('409 PREVIEW_STALE')

  const { windows } = await call('GET usage/limits')
  const confirmed = await confirm()
  expect(await outcome(`${card}/redeem`, confirmed)).toBe('200')
  services.office.quotas.charge(id, 2)
  // The same request id again brings success but no refill, so the 2 tokens just charged must
  // survive.
  expect(await outcome(`${card}/redeem`, confirmed)).toBe('200')
  expect(await outcome(`${card}/redeem`, await confirm())).toBe('409 CARD_ALREADY_REDEEMED')
  // The card set the five-hour count from 11 to 0 before the 2 were added, while the week went on
  // from 11 to 13. Both reset times are unchanged.
  expect((await call('GET usage/limits')).windows).toEqual({
    '5h': { ...windows['5h'], used: 2 },
    week: { ...windows.week, used: 13 },
  })
})
