/*
 * Drives the client against a scripted service to pin down when a change counts as settled. The
 * cases cover refusals, lost or foreign answers, recovery of an operation, and the bounds on
 * paging. Where `connect` is called again between steps, the outcome rests on the journal in
 * storage.
 */
import { expect, test } from 'vitest'
import { plansContract } from '../../../common/plans/index.ts'
import { noAnswer, refusal } from '../../account/scripted-service.fixture.ts'
import { aReply } from '../../base/page.fixture.ts'
import { aPlansPage, aPlansService, applied, plan } from '../store/plans-page.fixture.ts'

// The last column tells whether the journal still holds the operation. A 409 or 422 is final, so
// the next change goes out. After a 429, a 503, silence or an unusable receipt the first change
// may have been carried out, so the next is held back.
test.each([
  ['a conflict', refusal(409, 'PLAN_REVISION_CONFLICT'), { code: 'PLAN_REVISION_CONFLICT' }, false],
  ['an invalid plan', refusal(422), { message: '服务拒绝了请求。' }, false],
  ['too many requests', refusal(429), { status: 429 }, true],
  ['an outage', refusal(503), { status: 503 }, true],
  ['no answer', noAnswer, { code: 'NETWORK_ERROR' }, true],
  ["another operation's receipt", applied()({ operation_id: 'other' }), { message: '计划操作结果尚未确认。' }, true],
  ['a page of text', '<html>', { message: '计划服务返回的内容无法识别，请稍后重试。' }, true],
])('after %s, the next change waits only if the outcome is unknown', async (_, answer, failure, waits) => {
  const { connect, answers } = aPlansService({ 'POST /plans': answer })
  await expect(connect().submit('/plans', {})).rejects.toMatchObject(failure)
  answers['POST /plans'] = applied('saved')
  const next = await connect()
    .submit('/plans', {})
    .catch(error => error.message)
  expect(next).toBe(waits ? '请先核对上一次计划操作。' : 'saved')
})

test("a proxy's 404 neither settles an operation nor sends it again", async () => {
  const { connect, fake } = aPlansService()
  fake.answer('vrd:business-request', () => aReply('Not found', { status: 404 }))
  await expect(connect().submit('/plans', {})).rejects.toThrow('无法识别')
  await expect(connect().recover()).rejects.toThrow('无法识别')
  // There is no second POST: the unreadable 404 carries no status, so `recover` doesn't take it
  // for an operation that never arrived.
  expect(fake.asked('vrd:business-request').map(({ method }) => method)).toEqual(['POST', 'GET'])
})

test('an operation that is still being worked on stays, and one that never arrived is sent as it was', async () => {
  const { connect, answers, sent } = aPlansService({ 'POST /plans': noAnswer })
  const client = connect()
  // Not awaited yet, because the second call must come while this one is under way.
  const first = client.submit('/plans', { title: '传代' })
  await expect(client.submit('/plans', {})).rejects.toThrow('有一项计划操作正在处理。')
  await expect(first).rejects.toThrow()
  const { operation_id } = (await client.pending())?.body ?? {}
  answers[`GET /operations/${operation_id}`] = { contract: plansContract, operation_id, status: 'accepted' }
  await expect(client.recover()).rejects.toThrow('原操作仍在核对。')

  // This 404 comes from the service itself, so `recover` sends the operation again.
  answers[`GET /operations/${operation_id}`] = refusal(404)
  answers['POST /plans'] = applied('saved')
  expect(await client.recover()).toBe('saved')
  expect(await client.recover()).toBeNull()
  // Both sends carry the same id and title.
  expect(sent('POST /plans')).toEqual(Array(2).fill({ title: '传代', operation_id }))
})

// Ten pages of 100 reach the limit of 1000. An empty page ends the paging after one request,
// although it names a next one.
test.each([
  [100, 1000, 10],
  [0, 0, 1],
])('endless pages of %i plans give %i plans in %i requests', async (size, count, requests) => {
  const page = { ...aPlansPage(Array(size).fill(plan)), next_cursor: 'more' }
  const { connect, sent } = aPlansService({ 'GET /v1/plans': page })
  expect((await connect().refresh()).cache.items).toHaveLength(count)
  expect(sent('GET /v1/plans')).toHaveLength(requests)
})
