/*
 * Runs orders and invoices through the HTTP routes of started services. anOrder starts the
 * services, places an order for the Ultra plan and returns helpers for calling the API, pressing
 * form buttons and reading the account's tiers. The tests then pay, close, expire or correct, and
 * check the outcome in replies and membership periods. Switches stand for a provider that is down
 * or whose notices are lost, and the clock is moved forward instead of waiting.
 */
import { randomUUID } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { outcomeOf } from '../answers.fixture.ts'
import { aClient } from '../client.fixture.ts'
import { plans } from '../membership/plans.ts'
import { minuteMs } from '../store/durations.ts'
import type { SwitchName } from '../switches.ts'

const ordersPath = 'subscriptions/payments/orders'

async function anOrder(switchName?: SwitchName) {
  const services = await startServices()
  // The switch must be set before the order is placed, because creating an order goes straight on
  // to checkout.
  if (switchName) services.office.switches.set(switchName)
  const client = aClient(services)
  const purchase = { plan_version_id: plans.ultra.id, operation_id: randomUUID() }
  const order = await client.call(`POST ${ordersPath}`, purchase)
  // Form posts carry an Origin header. The services' own is the default, and a test can pass a
  // foreign one to see it refused.
  const post = (path: string, origin = services.origin) =>
    fetch(new URL(path, services.origin), { method: 'POST', headers: { origin } })
  return {
    ...client,
    services,
    purchase,
    order,
    post,
    // Reading an order also settles overdue ones, so this can change the status that it reports.
    status: async () => (await client.call(`GET ${ordersPath}/${order.id}`)).status,
    tiers: () => services.office.memberships.periodsAhead(client.id).map(({ tier }) => tier),
  }
}

describe('an order', () => {
  test('is paid once at its link, and its operation id then finds it paid', async () => {
    const { order, purchase, post, call, outcome, tiers } = await anOrder()
    expect(await outcomeOf(post(order.code_url, 'https://example.org'))).toBe('403 ORIGIN_FOREIGN')
    await post(order.code_url)
    // The second post takes no more money. fetch follows the redirect, so the text is that of the
    // payment page.
    expect(await (await post(order.code_url)).text()).toContain('Paid.')

    // The repeated purchase answers with the order as it is now, paid, and not with the pending
    // one first returned.
    expect(await call(`POST ${ordersPath}`, purchase)).toMatchObject({ id: order.id, status: 'paid' })
    // Closing comes too late for a paid order and leaves it paid.
    expect(await call(`POST ${ordersPath}/${order.id}/close`)).toMatchObject({ status: 'paid' })
    // The operation id in the body identifies the purchase, even with a fresh UUID as the last
    // argument.
    expect(await call(`POST ${ordersPath}`, purchase, randomUUID())).toMatchObject({ id: order.id })
    // The same operation id with another plan is a conflict, not a second order.
    const another = { ...purchase, plan_version_id: plans.plus.id }
    expect(await outcome(`POST ${ordersPath}`, another)).toBe('409 ORDER_OPERATION_CONFLICT')
    // A single ultra before the pro that the account already had shows that two posts bought one
    // month.
    expect(tiers()).toEqual(['ultra', 'pro'])
  })

  test.each(['is closed', 'has expired'])("that %s can't be paid", async how => {
    const { services, order, post, call, status, tiers } = await anOrder()
    if (how === 'is closed') await call(`POST ${ordersPath}/${order.id}/close`)
    else services.advanceClock(15 * minuteMs)
    // In the expired case, this post is what closes the order: pay reads it first, and reading
    // ends overdue orders. The limit is inclusive, so exactly 15 minutes are enough.
    await post(order.code_url)
    expect(await status()).toBe('closed')
    expect(tiers()).toEqual(['pro'])
    expect((await call(`GET ${ordersPath}`)).pending).toBeNull()
  })

  test.each(['reconcile', 'close', 'expiry'])('whose notice was lost is found paid by %s', async how => {
    const { services, order, post, call, status, tiers } = await anOrder('payment-notices-lost')
    await post(order.code_url)
    // The money is taken, but the order hasn't heard of it.
    expect(await status()).toBe('pending')
    // Expiry ends the order through the same step as close, which makes it paid when it has been
    // charged.
    if (how === 'expiry') services.advanceClock(15 * minuteMs)
    else await call(`POST ${ordersPath}/${order.id}/${how}`)
    expect(await status()).toBe('paid')
    expect(tiers()).toEqual(['ultra', 'pro'])
  })

  test('has no link while the provider is down, and is hidden from other accounts', async () => {
    const { services, order, call } = await anOrder('payment-provider-down')
    expect(order.status).toBe('creating')
    expect(order.code_url).toBeUndefined()
    services.office.switches.clear('payment-provider-down')
    const checkout = `POST ${ordersPath}/${order.id}/checkout`
    // Another account gets the same answer as for an order that doesn't exist.
    expect(await aClient(services, services.addAccount()).outcome(checkout)).toBe('404 ORDER_NOT_FOUND')
    // Once the provider is back, checkout moves the order from creating to pending, and the link
    // appears.
    expect(await call(checkout)).toMatchObject({ status: 'pending', code_url: expect.any(String) })
  })
})

test('a paid order gets one invoice, which is corrected at its revision and downloaded by its owner', async () => {
  const { services, order, post, call, outcome } = await anOrder()
  const path = `payments/orders/${order.order_no}/invoice`
  const details = {
    title_type: 'personal',
    title: '<b>林晓</b>',
    taxpayer_id: null,
    email: 'a@b.cn',
    phone: null,
    invoice_type: 'vat_normal',
    remark: null,
  }
  // A fresh UUID makes this a new request, so the second one meets the rule of one invoice for an
  // order and not a replayed reply.
  const request = () => outcome(`POST ${path}`, details, randomUUID())
  const correct = (expected_revision: number) =>
    outcome(`PATCH ${path}`, { ...details, expected_revision }, randomUUID())
  expect(await request()).toBe('409 ORDER_NOT_PAID')
  await post(order.code_url)
  expect(await request()).toBe('200')
  expect(await request()).toBe('409 INVOICE_ALREADY_REQUESTED')
  // The title holds markup to show that the page escapes it.
  expect(await (await fetch(`${services.origin}/developers`)).text()).toContain('&#60;b&#62;林晓')

  await post('/developers/invoices/1/send-back')
  const { invoice } = await call(`GET ${ordersPath}/${order.id}`)
  expect(invoice.status).toBe('failed')
  // The request was revision 1 and sending it back made it 2, so 1 is stale and 2 is accepted.
  expect(await correct(invoice.revision - 1)).toBe('409 INVOICE_REVISION_CONFLICT')
  expect(await correct(invoice.revision)).toBe('200')

  const download = 'GET payments/invoices/1/download'
  // The corrected invoice is processing again, and a download needs an issued one.
  expect(await outcome(download)).toBe('404 INVOICE_NOT_FOUND')
  await post('/developers/invoices/1/issue')
  expect(await aClient(services, services.addAccount()).outcome(download)).toBe('404 INVOICE_NOT_FOUND')
  // send gives the raw response, whose body is a PDF and not JSON.
  expect(await (await aClient(services).send(download)).text()).toMatch(/^%PDF/)
})
