/*
 * Checks how the client asks the cloud service again and again, words its failures and reads its
 * receipts. The polling tests set an answer for a route, let time pass, and then compare both the
 * outcome and the number of requests. The last two tests call plain functions with made-up
 * replies.
 */
import { expect, test } from 'vitest'
import { DesktopRequestError } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCloudPage, computerId } from '../cloud.fixture.ts'
import { cloudErrorText, pollCloudQuery, pollCloudSessionRead, taskSubmissionReceipt } from './index.ts'

const target = { computerId, projectId: 'p1', sessionId: 'draft:1' }
/**
 * The session id's colon is percent-encoded in the path.
 */
const queryPath = 'POST /sessions/draft%3A1/query'
/**
 * Still pending, yet with a snapshot: a query waits for something newer, while a page of history
 * accepts it.
 */
const old = { updated_at: 5, pending: true, state: 'ready', snapshot: { next_cursor: 'old' } }
/**
 * Turns a rejection into its message, so results and failures can be compared in the same way.
 */
const outcomeOf = (work: Promise<unknown>) => work.catch((error: Error) => error.message)

test.for([
  ['a newer answer', { ...old, pending: false, snapshot: { total: 1 } }, { total: 1 }, 2],
  ['a computer that stops', { ...old, state: 'stopping' }, '云端电脑暂不可用，已有内容仍保留。', 2],
  ['a failure', { ...old, pending: false, snapshot: { unavailable: true } }, '云端记录暂时无法读取，请重试。', 2],
  ['silence', old, '云端记录读取超时，请重试。', 30],
] as const)('a query that is told an old answer asks again, until %s', async ([, next, outcome, requests]) => {
  const { answers, sent } = aCloudPage({ [queryPath]: old })
  const polled = outcomeOf(pollCloudQuery(1, target, { kind: 'agents' }, new AbortController().signal))
  await pass(799)
  // Swapped in before the second request. Had that gone out within the first 799 ms, the count
  // would be 3 instead of 2.
  answers[queryPath] = next
  await pass(30_000)
  expect(await polled).toEqual(outcome)
  // The count includes the first request, so silence ends in the timeout after 30 in all.
  expect(sent(queryPath)).toHaveLength(requests)
})

test('a query that is called off while it waits asks no more', async () => {
  const { sent } = aCloudPage({ [queryPath]: old })
  const caller = new AbortController()
  const polled = pollCloudQuery(1, target, { kind: 'agents' }, caller.signal).catch((error: Error) => error.name)
  await pass(100)
  caller.abort()
  await pass(5000)
  expect(await polled).toBe('AbortError')
  // The wait itself is cut short: another 5,000 ms bring no second request.
  expect(sent(queryPath).length).toBe(1)
})

// The three cases are a snapshot taken although it is pending, a stopped computer without one, and
// an unavailable snapshot, which ends in the timeout here but fails a query at once.
test.for([
  [old, { next_cursor: 'old' }],
  [{ state: 'stopped', updated_at: null, snapshot: null }, '历史暂时不可用，请启动电脑后重试。'],
  [{ ...old, snapshot: { unavailable: true } }, '历史读取超时，请重试。'],
])('a page of history takes any answer that has one: %j', async ([answer, outcome]) => {
  aCloudPage({ 'GET /sessions/draft%3A1': answer })
  const polled = outcomeOf(pollCloudSessionRead(1, target, 'c1', new AbortController().signal))
  await pass(30_000)
  expect(await polled).toEqual(outcome)
})

// A 404 without a code reads as an unsupported service, but one with an unlisted code gets the
// general text. So does a code that stands on the error itself, without a response.
test.for([
  ['', { status: 404, data: 'Not found' }, '当前服务尚不支持'],
  ['', { status: 404, data: { detail: { code: 'CLOUD_OPERATION_NOT_FOUND' } } }, '连接暂时不可用'],
  ['', { status: 409, data: { detail: { code: 'CLOUD_COMPUTER_LIMIT' } } }, '电脑数量上限'],
  ['CLOUD_QUEUE_FULL', undefined, '连接暂时不可用'],
] as const)('only the service’s own code chooses a failure’s text: %j %j', ([code, response, text]) => {
  expect(cloudErrorText(new DesktopRequestError('请先登录。', code, response))).toContain(text)
})

test.for([
  ['uncertain', 'pending'],
  ['accepted_by_runtime', 'applied'],
  ['expired', 'rejected'],
] as const)('a submission that is %s counts as %s', ([status, expected]) => {
  const ids = { operation_id: 'o', computer_id: computerId }
  // Of these fields only the project id reaches the receipt, inside its result. The strict
  // comparison would also fail on a leftover key that is undefined.
  const rest = { project_id: 'p1', revision: 1, client_message_id: '', cancel_requested: false, result: {} }
  expect(taskSubmissionReceipt({ ...ids, ...rest, status })).toStrictEqual({
    ...ids,
    status: expected,
    result: { project_id: 'p1' },
  })
})
