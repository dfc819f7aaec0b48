/*
 * Plays the reward routes through as a client would, with the back office at hand to set up items,
 * codes, points and switches. Redemptions and activity codes follow the same course, in which a
 * preview gives a token and a confirmation uses it. The cases change something between the two
 * steps or repeat one of them. Time is moved by advancing the services' clock, so expiry and daily
 * limits need no waiting.
 */
import { randomUUID } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import type { BackOffice } from '../back-office.ts'
import { aClient, type Client } from '../client.fixture.ts'
import { dayMs, minuteMs } from '../store/durations.ts'
import type { NewCode } from './activity-codes.ts'
import type { Reward } from './rewards.ts'
import type { NewItem } from './shop.ts'

const card: Reward = { type: 'refresh_card', card_kind: '5h', quantity: 2, valid_days: 30 }
/**
 * The plan is a plain string, so that a test can name one that doesn't exist.
 */
const month = (plan: string): Reward => ({ type: 'membership', plan, months: 1 })

/**
 * Starts services with one item on sale and a client who has 250 points, enough for two at the
 * usual price of 100. The argument overrides parts of the item.
 */
async function aShop(item: Partial<NewItem> = {}) {
  const services = await startServices()
  const { office } = services
  const client = aClient(services)
  office.points.book(client.id, 250, '测试')
  const item_id = office.shop.addItem({
    catalog: 'rewards',
    name: '卡',
    reward: card,
    price: 100,
    remaining: 5,
    ...item,
  })
  const path = 'activity-rewards/redemptions'
  // Returns a complete body for the confirmation. Each call has a new operation id, so sending the
  // same object twice is a repeat, and previewing twice makes two operations.
  const preview = async () => {
    const { preview_token } = await client.call(`POST ${path}/preview`, { item_id })
    return { item_id, preview_token, operation_id: randomUUID() }
  }
  return { ...client, services, office, item_id, path, preview }
}

describe('a redemption', () => {
  test('debits once, can be looked up, and uses its token up', async () => {
    const { office, id, path, preview, call, outcome } = await aShop()
    const confirmed = await preview()
    expect(await outcome(`GET ${path}/${confirmed.operation_id}`)).toBe('404 REWARD_OPERATION_NOT_FOUND')
    const receipt = await call(`POST ${path}`, confirmed)
    // The same operation sent again is answered with its first receipt, as after a lost reply.
    expect(await call(`POST ${path}`, confirmed)).toEqual(receipt)
    expect(await call(`GET ${path}/${confirmed.operation_id}`)).toEqual(receipt)

    // A used token doesn't serve a second operation.
    expect(await outcome(`POST ${path}`, { ...confirmed, operation_id: randomUUID() })).toBe(
      '409 REWARD_OPERATION_CONFLICT',
    )
    // The reverse case: a new token doesn't make a used operation id available again.
    const otherPreview = { ...(await preview()), operation_id: confirmed.operation_id }
    expect(await outcome(`POST ${path}`, otherPreview)).toBe('409 REWARD_OPERATION_CONFLICT')
    // 250 less one price of 100, after all the attempts above. The two cards are the quantity of a
    // single reward.
    expect(office.points.balance(id)).toBe(150)
    expect(office.refreshCards.list(id).length).toBe(2)
    expect(await call('GET activity-rewards/orders?offset=0&limit=10')).toMatchObject({ total: 1, items: [receipt] })
  })

  // Each case changes the item or, through the third entry, the services, and is refused at the
  // preview already. The price of 251 is one point more than the client has.
  test.each<[string, Partial<NewItem>, ((office: BackOffice, id: number) => void)?]>([
    ['409 POINTS_INSUFFICIENT', { price: 251 }],
    ['409 POINTS_ITEM_UNAVAILABLE', { remaining: 0 }],
    ['409 POINTS_ITEM_UNAVAILABLE', { catalog: 'points' }],
    ['409 POINTS_DOWNGRADE_NOT_ALLOWED', { reward: month('plus') }],
    ['409 PLAN_NOT_CONFIGURED', { reward: month('retired') }],
    ['403 POINTS_ACCOUNT_INELIGIBLE', {}, ({ points }, id) => points.exclude(id)],
    ['403 POINTS_REDEMPTIONS_PAUSED', {}, ({ switches }) => switches.set('redemptions-paused')],
    ['403 POINTS_NOT_ENABLED', {}, ({ switches }) => switches.set('points-off')],
    ['403 ACTIVITY_REWARDS_NOT_ENABLED', {}, ({ switches }) => switches.set('activity-rewards-off')],
  ])('is refused as %s with %j', async (refusal, item, arrange) => {
    const { office, id, item_id, path, outcome } = await aShop(item)
    arrange?.(office, id)
    expect(await outcome(`POST ${path}/preview`, { item_id })).toBe(refusal)
  })

  test('is bound to what its preview showed, to whom, and when', async () => {
    const { services, office, id, path, preview, call, outcome } = await aShop({
      reward: month('pro'),
      perUserLimit: 1,
    })
    // Puts a change between the preview and its confirmation. The refused attempts don't count
    // towards the limit of one, as the redemption further down still succeeds.
    const after = async (change: () => void) => {
      const confirmed = await preview()
      change()
      return outcome(`POST ${path}`, confirmed)
    }
    const grant = { tier: 'pro', months: 1, source: 'test' } as const
    // One point more is enough, because the preview showed the balance.
    expect(await after(() => office.points.book(id, 1, '测试'))).toBe('409 POINTS_PREVIEW_CHANGED')
    // A further membership moves the dates that the preview showed.
    expect(await after(() => office.memberships.addReward(id, grant))).toBe('409 POINTS_PREVIEW_CHANGED')
    // Exactly the lifetime of a token, which is already too late.
    expect(await after(() => services.advanceClock(10 * minuteMs))).toBe('409 POINTS_PREVIEW_EXPIRED')
    // The token is looked up together with its account, so for a stranger it is as good as
    // expired.
    const stranger = aClient(services, services.addAccount())
    expect(await stranger.outcome(`POST ${path}`, await preview())).toBe('409 POINTS_PREVIEW_EXPIRED')

    const first = await preview()
    // Taken before the first is confirmed, so this token is valid when the limit refuses it.
    const second = await preview()
    expect(await call(`POST ${path}`, first)).toMatchObject({ reward: { plan_name: 'Pro', activation: 'deferred' } })
    expect(await outcome(`POST ${path}`, second)).toBe('409 POINTS_REDEMPTION_LIMIT')
  })
})

describe('an activity code', () => {
  // With one claim available, the second account finds the code used up.
  const campaign: NewCode = { name: '活动', reward: { type: 'points', points: 50 }, remaining: 1 }
  const previewPath = 'POST activity-rewards/codes/preview'
  const claim = (client: Client, { preview_token }: { preview_token: string }) =>
    client.outcome('POST activity-rewards/claims', { preview_token, operation_id: randomUUID() })

  test('is claimed once by an account, however it is typed, and by no more than it allows', async () => {
    const services = await startServices()
    const anna = aClient(services)
    const ben = aClient(services, services.addAccount())
    const code = services.office.activityCodes.add(campaign)
    // The hyphens become spaces and the letters small, which the preview has to undo.
    const typed = code.toLowerCase().replaceAll('-', ' ')
    const hers = await anna.call(previewPath, { code: typed })
    // Both accounts hold a token before either claims. The number left is therefore decided at the
    // claim and not at the preview.
    const his = await ben.call(previewPath, { code })

    expect(await claim(anna, hers)).toBe('200')
    expect(await claim(ben, his)).toBe('409 ACTIVITY_CODE_EXHAUSTED')
    // The code has run out by now, yet its claimant gets the receipt. The balance in it is 0 + 50.
    expect(await anna.call(previewPath, { code })).toMatchObject({
      already_claimed: true,
      receipt: { reward: { balance_after: 50 } },
    })
    // Another code with the same campaign name, which counts as the one Anna has claimed.
    const sibling = services.office.activityCodes.add(campaign)
    expect(await anna.outcome(previewPath, { code: sibling })).toBe('409 ACTIVITY_CODE_USER_LIMIT')
    services.office.switches.set('activity-codes-paused')
    // Ben has claimed nothing, so the pause alone is what refuses him.
    expect(await ben.outcome(previewPath, { code: sibling })).toBe('403 ACTIVITY_CODES_PAUSED')
  })

  // The dates are fixed before the request is made, so the end has been reached by then. An
  // account registered today is older than a limit set for tomorrow.
  test.each([
    ['409 ACTIVITY_CODE_NOT_STARTED', { startsAt: Date.now() + dayMs }],
    ['410 ACTIVITY_CODE_EXPIRED', { endsAt: Date.now() }],
    ['403 ACTIVITY_CODE_INELIGIBLE', { registeredSince: Date.now() + dayMs }],
  ])('is refused as %s', async (refusal, dates) => {
    const services = await startServices()
    const code = services.office.activityCodes.add({ ...campaign, ...dates })
    expect(await aClient(services).outcome(previewPath, { code })).toBe(refusal)
  })

  test("can't be guessed", async () => {
    const services = await startServices()
    const { outcome } = aClient(services)
    const code = services.office.activityCodes.add(campaign)
    // Ten misses are allowed, and the tenth still gets the ordinary answer. A single X can't
    // match, as codes have 24 symbols.
    for (let miss = 0; miss < 10; miss++)
      expect(await outcome(previewPath, { code: 'X' })).toBe('400 ACTIVITY_CODE_INVALID')
    // Even the right code is refused now, so the answer doesn't tell whether it was right.
    expect(await outcome(previewPath, { code })).toBe('429 ACTIVITY_CODE_RATE_LIMITED')
    // Misses exactly ten minutes old are cleared, so no further moment is needed.
    services.advanceClock(10 * minuteMs)
    expect(await outcome(previewPath, { code })).toBe('200')
  })
})

test('invitations earn both sides points, up to the daily and the total limit', async () => {
  const services = await startServices()
  const { points, referrals } = services.office
  const { id, call } = aClient(services)
  // Returns what each new invitee has afterwards: 100 if the invitation earned points, 0 if not.
  const invite = (count: number) =>
    Array.from({ length: count }, () => {
      const invitee = services.addAccount().id
      referrals.record(id, invitee)
      return points.balance(invitee)
    })
  // Five a day are credited, and the sixth is recorded without points.
  expect(invite(6)).toEqual([100, 100, 100, 100, 100, 0])
  // The newest comes first, so the sixth invitation stands before the fifth.
  expect((await call('GET activity-points/invitations?offset=0&limit=2')).items).toMatchObject([
    { status: 'no_reward', points: 0 },
    { status: 'credited', points: 200, role: 'inviter' },
  ])
  // Five are credited already. Nine days with five each bring the total to 50, and the tenth day
  // earns nothing.
  for (let day = 0; day < 10; day++) {
    services.advanceClock(dayMs)
    invite(5)
  }
  expect(points.balance(id)).toBe(50 * 200)
  // Invitations without reward leave no entry, so the ledger has 50. Skipping 48 from the newest
  // leaves positions 2 and 1.
  const lastPage = await call('GET activity-points/ledger?offset=48&limit=10')
  expect(lastPage).toMatchObject({ total: 50, items: [{ id: 2 }, { id: 1 }] })
})
