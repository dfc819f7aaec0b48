/*
 * Tests the membership page's stores against a scripted service, without rendering anything.
 * aMembershipPage starts the page, checkout and card stores and waits for the first load; a test
 * then swaps entries of the answers table, acts on a store and looks at its state or at the
 * requests sent. An answer held back with deferred makes requests overlap, and pass lets time run
 * so that the checkout's polls come due.
 */
import { describe, expect, test } from 'vitest'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { pass } from '../../base/page.fixture.ts'
import { signedIn } from '../../shell/desktop.fixture.ts'
import { aPageWithService, noAnswer, refusal, started } from '../scripted-service.fixture.ts'
import { CheckoutStore } from './checkout/checkout-store.ts'
import { MembershipStore } from './membership-store.ts'
import { RefreshCardStore } from './quota/refresh-card-store.ts'
import type { MembershipOrder } from './records.ts'

interface Order {
  id: string
  plan_version_id: string
  price_fen: number
  status: string
  code_url: string
}

/** Its service makes one order for each operation id, and calls them `o1`, `o2` and so on. */
async function aMembershipPage() {
  // Keyed by operation id, so a repeated id gets its old order back, closed or not. The id of an
  // order thus tells a test whether a purchase used a fresh operation id.
  const orders = new Map<string, Order>()
  const answers: Record<string, unknown> = {
    'GET /plans': { items: [{ id: 'A', display_name: 'A', price_fen: 100, tier_rank: 1 }] },
    'GET /current': { active: { plan_version_id: 'A' }, scheduled: [] },
    'GET /cards': { items: [] },
    'GET /limits': { windows: {} },
    'GET /orders': () => ({ items: [], pending: [...orders.values()].findLast(({ status }) => status === 'pending') }),
    'POST /orders': ({ plan_version_id, operation_id }: { plan_version_id: string; operation_id: string }) => {
      const id = `o${orders.size + 1}`
      const order = orders.get(operation_id) ?? { id, plan_version_id, price_fen: 100, status: 'pending', code_url: id }
      orders.set(operation_id, order)
      // The same object stands behind the poll, the close and the pending order of the list, so
      // one change of status shows in all three.
      answers[`GET /${order.id}`] = order
      answers[`POST /${order.id}/close`] = () => Object.assign(order, { status: 'closed' })
      return order
    },
    'POST /preview': { card_id: 'c', kind: '5h', revision: 1 },
  }
  const service = aPageWithService(answers)
  const page = started(new MembershipStore(1))
  const checkout = new CheckoutStore(page)
  const leave = checkout.start()
  await pass()
  // Reaches o1 only, and writes to whatever the table holds for it, so it must come after the
  // first purchase and before that entry is replaced.
  const setStatus = (status: string) => Object.assign(fieldsOf(answers['GET /o1']), { status })
  return { ...service, page, checkout, leave, setStatus, cards: started(new RefreshCardStore(page)) }
}

describe('a load', () => {
  test.each([
    ['GET /plans', { items: [{ id: 'B', display_name: 'B', price_fen: '贵', tier_rank: 1 }] }],
    ['GET /current', {}],
    ['GET /limits', { windows: { week: { limit: 10 } } }],
    ['GET /limits', '{"windows":{"week":{"limit":1e999,"used":0}}}'],
    ['GET /orders', '<html>'],
  ])('with a malformed %s says so, replaces nothing and announces nothing', async (address, answer) => {
    const { page, answers, raised } = await aMembershipPage()
    // The first load was announced, hence the one event below. The row with 1e999 is given as text
    // because JSON.parse reads that number as Infinity, which JSON.stringify would write as null.
    const before = page.state
    answers[address] = answer
    await page.refresh()
    expect(page.state).toEqual({ ...before, error: '服务返回的内容无法识别，请稍后重试。' })
    expect(raised('vrd:membership-changed')).toHaveLength(1)
  })

  test('that began before a change doesn’t undo what a later one has shown', async () => {
    const { page, answers } = await aMembershipPage()
    // The early load already has the old membership and waits only for its cards. The reload goes
    // ahead although the page is busy, and the late cards must not bring the old membership back.
    const slow = deferred<unknown>()
    answers['GET /cards'] = () => slow.promise
    const early = page.refresh()
    await pass()
    answers['GET /cards'] = { items: [] }
    answers['GET /current'] = { scheduled: [] }
    await page.reload()
    slow.resolve({ items: [] })
    await early
    expect(page.state.current).toEqual({ scheduled: [] })
    expect(page.state.busy).toBe(false)
  })

  test('asks for no usage without a membership', async () => {
    const { page, answers, sent } = await aMembershipPage()
    answers['GET /current'] = { scheduled: [] }
    await page.refresh()
    expect(page.state.windows).toBeUndefined()
    // The one request is from the first load, when there still was a membership.
    expect(sent('GET /limits').length).toBe(1)
  })
})

describe('the checkout', () => {
  test('of one account sends nothing in the name of the next', async () => {
    const { fake, checkout, sent } = await aMembershipPage()
    fake.changeAccount(signedIn(2))
    await checkout.purchase('A')
    expect(sent('POST /orders')).toEqual([])
  })

  test.each([
    ['is confirmed', false],
    ['is never heard of', true],
  ])('gives A a new order after A and B, when the closing of the first %s', async (_, isLost) => {
    const { checkout, answers, setStatus } = await aMembershipPage()
    await checkout.purchase('A')
    // The service closes the order but its answer is lost. Reusing A's first operation id would
    // bring back the closed o1 instead of o3.
    if (isLost) answers['POST /o1/close'] = () => setStatus('closed') && noAnswer
    await checkout.purchase('B')
    await checkout.purchase('A')
    expect(checkout.state.open).toMatchObject({ id: 'o3', plan_version_id: 'A', status: 'pending' })
  })

  test('gives a new order after one has expired behind the closed dialog', async () => {
    const { checkout, setStatus } = await aMembershipPage()
    await checkout.purchase('A')
    checkout.closeCheckout()
    setStatus('closed')
    await pass(3000)
    await checkout.purchase('A')
    expect(checkout.state).toMatchObject({ visible: true, open: { id: 'o2', status: 'pending' } })
  })

  test('asks only once more when its orders come back closed, whatever plan they name', async () => {
    const { checkout, answers, sent } = await aMembershipPage()
    const closed = { id: 'o', plan_version_id: 'B', price_fen: 100, status: 'closed' }
    // The closed orders end at last, so a store that kept asking would fail the count instead of
    // looping for ever.
    answers['POST /orders'] = () => (sent('POST /orders').length < 9 ? closed : noAnswer)
    await checkout.purchase('A')
    await checkout.purchase('A')
    expect(sent('POST /orders')).toHaveLength(3)
  })

  test('polls behind a closed dialog and through failures, one at a time, until the order is paid', async () => {
    const { checkout, answers, sent, setStatus } = await aMembershipPage()
    await checkout.purchase('A')
    checkout.closeCheckout()
    const paid = setStatus('paid')
    const slow = deferred<unknown>()
    answers['GET /o1'] = () => slow.promise
    // Nine seconds leave time for several polls, but the unanswered first one holds the others
    // back.
    await pass(9000)
    expect(sent('GET /o1')).toHaveLength(1)

    const loads = sent('GET /plans').length
    slow.resolve(noAnswer)
    answers['GET /o1'] = paid
    // Only one more poll in thirty seconds shows that polling survives a lost answer and stops at
    // paid; the payment reloads the page once.
    await pass(30_000)
    expect(sent('GET /o1').length).toBe(2)
    expect(sent('GET /plans').length).toEqual(loads + 1)
    expect(checkout.state.open?.status).toBe('paid')
  })

  test('goes on polling for the unpaid order after an old one was looked at', async () => {
    const { checkout, setStatus } = await aMembershipPage()
    await checkout.purchase('A')
    checkout.closeCheckout()
    const paid = { ...checkout.state.open, id: 'old', status: 'paid' } as MembershipOrder
    checkout.show(paid)
    checkout.closeCheckout()
    setStatus('paid')
    await pass(3000)
    // The poll still follows o1, and its result replaces the old order without opening the dialog.
    expect(checkout.state).toMatchObject({ visible: false, pending: undefined, open: { id: 'o1', status: 'paid' } })
  })

  test('drops a poll that the closing of the order has overtaken, and polls no more once the page is left', async () => {
    const { checkout, answers, sent, leave } = await aMembershipPage()
    await checkout.purchase('A')
    // A copy keeps the pending status for the late answer, whatever the closing does to the order.
    const pending = { ...checkout.state.open }
    const slow = deferred<unknown>()
    answers['GET /o1'] = () => slow.promise
    await pass(3000)
    await checkout.ask('close')
    slow.resolve(pending)
    await pass()
    expect(checkout.state.open?.status).toBe('closed')

    await checkout.purchase('A')
    leave()
    await pass(9000)
    expect(sent('GET /o2')).toEqual([])
  })

  test('says so when a link is too long for a QR code', async () => {
    const { page, checkout, answers } = await aMembershipPage()
    await checkout.purchase('A')
    // A QR code holds at most 2953 bytes, so this link can't be drawn.
    answers['POST /o1/checkout'] = { ...checkout.state.open, code_url: 'x'.repeat(9000) }
    await checkout.ask('checkout')
    expect(checkout.state.qrImage).toBe('')
    expect(page.state.error).toBe('支付二维码生成失败，请重新打开订单。')
  })
})

test.each([
  ['PREVIEW_STALE', '额度状态已变化，已更新使用效果，请重新确认。刷新卡尚未消耗。', 2],
  ['CARD_ALREADY_REDEEMED', '这张刷新卡已经使用，会员状态已更新。', 1],
  ['OTHER', '服务拒绝了请求。', 1],
])('a card refused as %s reads "%s", and two confirmations have %i request ids', async (code, text, idCount) => {
  const { page, cards, answers, sent } = await aMembershipPage()
  answers['POST /redeem'] = refusal(409, code)
  await cards.previewRefreshCard('c')
  await cards.redeemRefreshCard()
  expect(page.state.error).toEqual(text)
  // A stale preview is renewed along with its request id, hence two ids. Another refusal keeps the
  // preview and repeats the same id. A redeemed card loses its preview, so the second confirmation
  // adds no id.
  expect(!cards.state.preview).toEqual(code === 'CARD_ALREADY_REDEEMED')
  await cards.redeemRefreshCard()
  expect(new Set(sent('POST /redeem').map(body => fieldsOf(body).request_id)).size).toBe(idCount)
})

test('a card is previewed against the quota as it is now, not as the page was loaded', async () => {
  const { page, cards, answers } = await aMembershipPage()
  const windows = { '5h': { limit: 100, used: 62 } }
  answers['GET /limits'] = { windows }
  await cards.previewRefreshCard('c')
  expect(page.state.windows).toEqual(windows)

  // updateUsage swallows this failure and keeps the last windows, and the preview still opens.
  answers['GET /limits'] = noAnswer
  await cards.previewRefreshCard('c')
  expect(page.state.windows).toEqual(windows)
  expect(cards.state.preview?.card_id).toBe('c')
})
