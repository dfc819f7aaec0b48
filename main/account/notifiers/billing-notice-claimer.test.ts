/*
 * Runs the claimer against a scripted service on a faked clock. `run` calls `reconcile` once and
 * then lets a second pass, as often as asked, so the claimer alone decides when a request goes
 * out.
 */
import { expect, test, vi } from 'vitest'
import { normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { aSignedInAccount, ownTheClock } from '../account.fixture.ts'
import { networkFailure } from '../scripted-service.fixture.ts'
import { BillingNoticeClaimer } from './billing-notice-claimer.ts'

const claim = 'POST /api/cloud-computers/v1/billing/notices/claim'

async function aClaimer({ supported = true, ...switches }: Record<string, boolean | undefined> = {}) {
  const pass = ownTheClock()
  const made = await aSignedInAccount()
  const show = vi.fn()
  const preferences = async () => normalizeNotificationPreferences(switches)
  const claimer = new BillingNoticeClaimer({
    ...made,
    clock: systemClock,
    preferences,
    supported: () => supported,
    show,
  })
  async function run(seconds: number) {
    for (let second = 0; second < seconds; second++) {
      claimer.reconcile()
      await pass(1000)
    }
  }
  return { ...made, show, run }
}

test('of the claimed notices, the last that is short and fresh is shown', async () => {
  const { service, show, run } = await aClaimer({ notificationSoundEnabled: false })
  const now = Date.now() / 1000
  // The second notice wins by its place in the list, though the first was created later. An age of
  // 600 seconds is already too old, 501 characters are too long, and null is skipped.
  const items = [
    { message: '第一条', created_at: now },
    { message: '第二条', created_at: now - 599 },
    { message: '太旧', created_at: now - 600 },
    { message: '长'.repeat(501), created_at: now },
    null,
  ]
  service.on(claim, () => ({ items }))
  await run(1)
  expect(show.mock.calls).toEqual([['第二条', true, 1]])
})

test('it claims every 15 seconds, failures or not', async () => {
  const { service, run } = await aClaimer()
  service.on(claim, () => networkFailure())
  await run(30)
  // `reconcile` ran at seconds 0 to 29, and claims went out at 0 and 15.
  expect(service.sent).toHaveLength(2)
})

// The proof is that no request is sent at all, since claiming alone would use the notices up.
test.each([{ supported: false }, { taskNotificationsEnabled: false }])('with %j no notice is used up', async given => {
  const { service, run } = await aClaimer(given)
  await run(30)
  expect(service.sent).toEqual([])
})
