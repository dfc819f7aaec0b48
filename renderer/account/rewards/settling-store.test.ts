/*
 * These tests check that an operation's stored record outlives every doubtful outcome and is
 * removed once the outcome is certain. They start from a record in the storage or from a preview,
 * script the service's answers, and then compare the state, the storage and the requests sent.
 */
import { expect, test, vi } from 'vitest'
import { aPageWithService, noAnswer, refusal, started } from '../scripted-service.fixture.ts'
import { ClaimStore } from './claim-store.ts'
import { RedemptionStore } from './redemption-store.ts'

/**
 * Ends in the user's id, 7, which `aShop` also passes to the store. The two must agree, or the
 * store wouldn't find the record.
 */
const key = 'vrd:points-redemption:v1:7'
const id = '0b9f6c1e-52d3-4b84-a7f9-a01c4e5b7d20'
const stored = { operation_id: id, item_id: id, preview_token: 'token' }
const receipt = { name: '卡' }

/**
 * The record has to be in the storage before the store is made, because the constructor is what
 * reads it.
 */
function aShop(record?: object) {
  const service = aPageWithService({ 'POST /preview': { ...stored, name: '卡', price: 1, balance_after: 0 } })
  if (record) service.storage.set(key, JSON.stringify(record))
  const reload = vi.fn()
  return { ...service, reload, store: started(new RedemptionStore({ revision: 1, userId: 7, reload })) }
}

// The columns after the two titles are the answer to the POST, the answer to the look-up, the
// expected error and whether the record is kept. A look-up of `undefined` becomes a 404, so the
// service knows of no such operation. Only then does a refusal settle the matter: 409 removes the
// record, but 429 and 503 keep it. The code `constructor` must not find the property that objects
// inherit.
test.each([
  ['a receipt', 'nothing', receipt, undefined, undefined, false],
  ['a receipt for something new', 'nothing', { ...receipt, reward: { type: 'voucher' } }, undefined, undefined, false],
  ['no answer', 'a receipt', noAnswer, receipt, undefined, false],
  ['a refusal', 'a receipt', refusal(409), receipt, undefined, false],
  ['a refusal', 'none', refusal(409, 'REWARD_OPERATION_CONFLICT'), undefined, '此操作的信息已变化', false],
  ['an unknown refusal', 'none', refusal(400, 'constructor'), undefined, '操作未完成', false],
  ['429', 'none', refusal(429), undefined, '兑换结果暂未确认', true],
  ['503', 'none', refusal(503), undefined, '兑换结果暂未确认', true],
  ['a refusal', 'no answer', refusal(409), noAnswer, '正在确认兑换结果', true],
  ['nonsense', 'nonsense', {}, '<html>', '正在确认兑换结果', true],
])('a redemption that gets %s, and whose look-up finds %s', async (_, __, posted, found, text, isKept) => {
  const { store, answers, storage, reload, sent } = aShop(stored)
  Object.assign(answers, { 'POST /redemptions': posted, [`GET /${id}`]: found })
  await store.retry()

  expect(sent('POST /redemptions')).toEqual([stored])
  expect(store.state).toMatchObject(text ? { error: [expect.stringContaining(text), expect.any(String)] } : { receipt })
  expect(storage.has(key)).toEqual(isKept)
  expect(store.state.pending !== undefined).toEqual(isKept)
  expect(reload.mock.calls.length).toEqual(isKept ? 0 : 1)
})

// Thirty-six hyphens fit the pattern of `storedId`, so that case needs more than a check of the
// id's form.
test.each([{ preview_token: '' }, { preview_token: 't'.repeat(5001) }, { item_id: '-'.repeat(36) }])(
  'malformed preview %# leaves no record that could never be sent, and would block the shop',
  async change => {
    const { store, answers, storage } = aShop()
    answers['POST /preview'] = { ...stored, name: '卡', price: 1, balance_after: 0, ...change }
    await store.previewItem({ id })
    expect(store.state.error?.[0]).toBe('操作未完成，请稍后重试。')
    await store.submitRedemption()
    expect(storage.has(key)).toBe(false)
  },
)

test('nothing is sent that could not be stored', async () => {
  const { store, sent } = aShop()
  await store.previewItem({ id })
  // Replaced only after the preview has succeeded, so that the failure falls on storing the
  // operation, the step before it is sent.
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('The storage is full')
  })
  await store.submitRedemption()
  expect(sent('POST /redemptions')).toEqual([])
  expect(store.state.pending).toBeUndefined()
  expect(store.state.error?.[0]).toBe('操作未完成，请稍后重试。')
})

// Ids count in either case of letters. An id of 35 characters or a token of 5001 makes the whole
// record count as absent.
test.each([
  [{ catalog: 'rewards', operation_id: id.toUpperCase() }, true],
  [{ catalog: 'points' }, false],
  [{ item_id: id.slice(1) }, false],
  [{ preview_token: 't'.repeat(5001) }, false],
])('stored record %# counts or not', (change, counts) => {
  expect(aShop({ ...stored, ...change }).store.state.pending !== undefined).toBe(counts)
})

test('an invitation code in the field for activity codes gets its hint, and is not sent', async () => {
  const { sent } = aPageWithService({})
  const store = started(new ClaimStore({ revision: 1, userId: 7, reload() {}, clearCode() {} }))
  await store.previewCode('abcd2345')
  expect(store.state.error?.[1]).toEqual(expect.stringContaining('friend invitation code'))
  expect(sent('POST /preview')).toEqual([])
})
