/*
 * Drives the runner against a scripted service and a fake drafts store, with a fixed operation id.
 * A test changes `answers` midway to move an operation to its next status, then lets time pass or
 * retries so that the runner asks again. Checked are the state shown, what is still stored, and
 * how many posts were sent.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { refusal, started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCloudPage, aCloudProject, aWorkspace, computerId } from '../cloud.fixture.ts'
import { CloudSidebarOperationRunner } from './sidebar-operation-runner.ts'

/**
 * Has to equal the runner's own key, or a stored operation would not be found at the start.
 */
const key = 'cloud-sidebar-operation-v1'
const id = '00000000-0000-4000-8000-000000000001'
const target = { computerId, projectId: 'p1' }
const rename = { expectedRevision: 0, patch: { name: '常氧' } }
const receiptRead = `GET /operations/${id}`
const post = 'POST /operations'
const aReceipt = (status: string, result = {}) => ({ operation_id: id, computer_id: computerId, status, result })
const defaultText = '连接暂时不可用，已保留输入，请稍后重试。'

/**
 * By default the service has no record of the operation, so the receipt read fails with a 404 and
 * the runner goes on to post. The restore has had time to finish when this returns.
 */
async function aRunner(postAnswer: unknown, stored: Record<string, unknown> = {}) {
  vi.spyOn(crypto, 'randomUUID').mockReturnValue(id)
  const notFound = refusal(404, 'CLOUD_OPERATION_NOT_FOUND')
  const page = aCloudPage({ [receiptRead]: notFound, [post]: postAnswer, 'GET /workspace': aWorkspace() }, stored)
  const onCreated = vi.fn()
  const runner = started(new CloudSidebarOperationRunner(1, { onCatalog() {}, onCreated }))
  await pass()
  return { ...page, runner, onCreated }
}

test('a rename is done only when the workspace shows it', async () => {
  const { runner, answers, drafts, sent } = await aRunner(aReceipt('dispatched'))
  const done = runner.run(target, 'project.update', rename)
  await pass()
  // The receipt now names revision 1. Until the workspace shows that revision, the runner stays
  // busy and turns down a second change.
  answers[receiptRead] = aReceipt('applied', { revision: 1 })
  await pass(1200)
  expect(runner.state).toEqual({ busy: true, error: '修改已执行，正在同步项目状态…' })
  expect(await runner.run(target, 'session.create')).toBe(false)

  answers['GET /workspace'] = aWorkspace({ projects: [aCloudProject({ revision: 1 })] })
  await pass(1200)
  expect(await done).toBe(true)
  expect(runner.state).toEqual({ busy: false, error: '' })
  expect(drafts.size).toBe(0)
  // One post in all: the later rounds find a receipt and don't post again.
  expect(sent(post)).toEqual([
    { kind: 'project.update', operation_id: id, project_id: 'p1', expected_revision: 0, patch: { name: '常氧' } },
  ])
})

// Each row holds the answer to the post, the text shown, whether the operation stays stored, and
// the posts sent within 5 seconds. A 429 isn't final, so a second post follows after the pause of
// 5000 ms. An uncertain result stops the polling but stays stored.
test.for([
  [refusal(409, 'PROJECT_REVISION_CONFLICT'), '项目已被修改，请刷新后重新编辑。', false, 1],
  [refusal(409, 'CLOUD_COMPUTER_NOT_READY'), '请等待电脑启动完成。', false, 1],
  [aReceipt('rejected', { code: 'PROJECT_BUSY' }), '项目中有执行或待处理输入，请先处理。', false, 1],
  [aReceipt('uncertain'), '云端操作结果待确认，请刷新核对原操作。', true, 1],
  [refusal(429), defaultText, true, 2],
] as const)('a stored operation is posted after a restart, and answered %j', async ([answer, error, isKept, posts]) => {
  const { runner, drafts, sent } = await aRunner(answer, { [key]: { id, target, kind: 'project.update', ...rename } })
  await pass(5000)
  expect(runner.state).toEqual({ busy: isKept, error })
  expect(drafts.has(key)).toEqual(isKept)
  expect(sent(post).length).toEqual(posts)
  // For a dropped operation this only clears the notice. A kept one is followed again and ends in
  // the same error.
  runner.retry()
  await pass()
  expect(runner.state.error).toBe(isKept ? error : '')
})

test('a refused change has made room for the next by the time its caller hears of it', async () => {
  const { fake, runner, sent } = await aRunner(refusal(409, 'PROJECT_REVISION_CONFLICT'))
  const slow = deferred<null>()
  fake.answerKinds('vrd:business-draft', { clear: () => slow.promise })
  const change = () => runner.run(target, 'project.update', rename)
  // The second change starts as soon as the first settles. If the first settled before its record
  // was cleared, the runner would turn the second down, and only one post would be sent.
  const second = change().then(change)
  await pass()
  slow.resolve(null)
  await pass()
  expect(await second).toBe(false)
  expect(sent(post).length).toBe(2)
})

test.for([false, true])('a new session is opened unless the user has gone elsewhere (%s)', async hasLeft => {
  const { runner, answers, onCreated } = await aRunner(aReceipt('uncertain'))
  // A new session counts as accepted once it is stored, so this is true although the result is
  // uncertain.
  expect(await runner.run(target, 'session.create')).toBe(true)
  await pass()
  if (hasLeft) runner.cancelNavigation()
  answers[receiptRead] = aReceipt('applied', { session_id: 's2' })
  runner.retry()
  await pass()
  expect(runner.state.busy).toBe(false)
  // Leaving only prevents the navigation. The session is still made, and the runner is free again
  // either way.
  expect(onCreated.mock.calls).toEqual(hasLeft ? [] : [[{ ...target, sessionId: 's2' }]])
})

// The stored message holds up the new session. Once its receipt says applied, it is cleared and
// the session is posted; a rejected one stays stored, and nothing is posted.
test.for([
  ['applied', true],
  ['rejected', false],
] as const)('a message that was %s after its view was left', async ([status, makesRoom]) => {
  // Differs from the fixed id, so that the two receipts can be told apart.
  const messageId = 'm'.repeat(36)
  const body = { operation_id: messageId, kind: 'session.send', project_id: 'p1', session_id: 's1', text: '画一张图' }
  const stored = { 'cloud-computer-pending-v1': { path: `/computers/${computerId}/operations`, body } }
  const { runner, answers, drafts, sent } = await aRunner(aReceipt('pending'), stored)
  answers[`GET /operations/${messageId}`] = { ...aReceipt(status), operation_id: messageId }
  expect(await runner.run(target, 'session.create')).toBe(makesRoom)
  await pass()
  expect(drafts.has('cloud-computer-pending-v1')).toEqual(!makesRoom)
  expect(sent(post).length).toEqual(Number(makesRoom))
})

test.for([
  ['a message is pending', { 'cloud-computer-pending-v1': {} }],
  ['the stored record is invalid', { [key]: { id, target, kind: 'files.save' } }],
] as const)('nothing is posted while %s', async ([, stored]) => {
  // In the second row the restore fails, so the runner never becomes ready and `run` returns
  // before it stores anything.
  const { runner, sent } = await aRunner(aReceipt('applied'), stored)
  expect(await runner.run(target, 'session.create')).toBe(false)
  expect(runner.state.error).toEqual(defaultText)
  expect(sent(post)).toEqual([])
})
