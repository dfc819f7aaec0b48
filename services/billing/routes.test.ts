/*
 * Adds a notice straight to the store and claims it over HTTP, to show who gets it and how often.
 */
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf } from '../answers.fixture.ts'

test('a billing notice is claimed once, by its own account', async () => {
  const services = await startServices()
  const claim = async (token = services.tokenFor()) =>
    (await answerOf(services.request('POST /api/cloud-computers/v1/billing/notices/claim', { token, body: {} }))).body
  services.office.billingNotices.add(services.trial.id, '额度即将用完', 1_500)

  // The other account asks first, so this also shows that an empty claim removes nobody else's
  // notice.
  expect(await claim(services.tokenFor(services.addAccount()))).toEqual({ items: [] })
  expect(await claim()).toEqual({ items: [{ message: '额度即将用完', created_at: 1 }] })
  expect(await claim()).toEqual({ items: [] })
})
