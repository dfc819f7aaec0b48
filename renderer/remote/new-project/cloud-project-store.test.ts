/*
 * Follows the creation of a cloud project through the store, with scripted answers and a scripted
 * drafts store. `aCreation` runs the whole first attempt, and each test then looks at three
 * things: what was posted, what is still stored, and what the state shows. Together they pin down
 * when a request may be sent, when it may be dropped and how it is taken up again.
 */
import { expect, test, vi } from 'vitest'
import { refusal, started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { aCatalog, aCloudPage, aComputer, computerId } from '../cloud.fixture.ts'
import { CloudProjectStore } from './cloud-project-store.ts'

const id = '00000000-0000-4000-8000-000000000001'
/**
 * The id is fixed by the mock below, so the receipt's path is known before the store makes the
 * request.
 */
const receiptRead = `GET /operations/${id}`
const aReceipt = (status: string, result = {}) => ({ operation_id: id, computer_id: computerId, status, result })

async function aCreation(changes: Record<string, unknown> = {}, stored: Record<string, unknown> = {}) {
  vi.spyOn(crypto, 'randomUUID').mockReturnValue(id)
  const answers = {
    'GET /catalog': aCatalog(),
    'GET /computers': { items: [aComputer()] },
    'POST /tasks': {},
    [receiptRead]: refusal(404, 'CLOUD_OPERATION_NOT_FOUND'),
  }
  const page = aCloudPage({ ...answers, ...changes }, stored)
  const onCreated = vi.fn()
  const project = started(
    new CloudProjectStore({ revision: 1, initialView: 'cloud', initialComputerId: computerId, onCreated }),
  )
  await pass()
  // The spaces test two things: the request carries the trimmed name, while the state keeps the
  // text as typed.
  project.change({ name: ' 低氧 ' })
  await project.create()
  // Receipts are read at about 0, 1500, 3000 and 4500 ms. The last is the first past the 4000 ms
  // during which a missing receipt is not reported.
  await pass(4500)
  return { ...page, project, onCreated }
}

test.for([
  ['the computer is stopping', { 'GET /computers': { items: [aComputer({ state: 'stopping' })] } }, {}],
  ['the service is not active', { 'GET /catalog': { ...aCatalog(), service_active: false } }, {}],
  [
    'a message is pending',
    {},
    { 'cloud-computer-pending-v1': { path: '/computers/…', body: { operation_id: 'other' } } },
  ],
] as const)('no project is asked for while %s', async ([, answers, stored]) => {
  const { sent, project } = await aCreation(answers, stored)
  expect(sent('POST /tasks')).toEqual([])
  expect(project.state.request).toBeUndefined()
})

// Each row gives the answers, the error shown, whether the request is kept, and the view after
// `goLocal`. An uncertain outcome is kept and still lets the user go local, while a broken
// connection doesn't.
test.for([
  [{ 'POST /tasks': refusal(429, 'CLOUD_QUEUE_FULL') }, '当前等待的任务较多', false, 'local'],
  [{ [receiptRead]: aReceipt('rejected') }, '项目初始化未完成', false, 'local'],
  [{ [receiptRead]: aReceipt('uncertain') }, '操作结果待确认', true, 'local'],
  [{ [receiptRead]: refusal(500) }, '连接中断', true, 'cloud'],
] as const)('only a definite no frees the stored request: %j', async ([answers, error, isKept, view]) => {
  const { project, drafts } = await aCreation(answers)
  expect(project.state).toMatchObject({ name: ' 低氧 ', error: expect.stringContaining(error) })
  expect(drafts.size === 1).toEqual(isKept)
  expect(project.state.request !== undefined).toEqual(isKept)
  project.goLocal()
  expect(project.state.view).toBe(view)
})

test('a request that another operation kept from being stored is posted once that has ended', async () => {
  // The other stored operation prevents the request from being stored, and it must not be posted
  // unstored. The store still holds it in its state, which is what `post` relies on below.
  const { project, drafts, answers, sent, onCreated } = await aCreation({}, { 'cloud-sidebar-operation-v1': {} })
  expect(project.state.error).toBe('暂未收到操作回执，可以查询并重试原操作。')
  expect(sent('POST /tasks')).toEqual([])

  drafts.clear()
  await project.post()
  answers[receiptRead] = aReceipt('applied', { project_id: 'p1', session_id: 's1' })
  // The new loop's first read may come before the receipt is scripted, so one more interval of
  // 1500 ms is needed.
  await pass(1500)
  expect(sent('POST /tasks')).toEqual([
    { operation_id: id, name: '低氧', computer_id: computerId, billing_rules_version: 'r1', tariff_version: 1 },
  ])
  expect(onCreated.mock.calls).toEqual([[{ computerId, projectId: 'p1', sessionId: 's1' }]])
  expect(drafts.size).toBe(0)
})
