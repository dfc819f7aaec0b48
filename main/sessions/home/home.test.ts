/*
 * Runs `submitHome` and `newSession` against a test host that names its waits, so that a test can
 * fail, kill or switch accounts at a chosen one. The tests then compare three things: the record
 * returned, the host's data in memory or on disk, and what was really sent. Together they hold the
 * code to sending once for each key, leaving data alone on a refusal, and giving nothing to the
 * next account.
 */
import { expect, test } from 'vitest'
import type { HomeSubmission } from '../../../common/workbench/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { RuntimeRpcError } from '../../agent/index.ts'
import { aHost, outcomeOf, type TestHost } from '../queue/queue-host.fixture.ts'
import { draftOf } from '../queue/session-records.ts'
import { newSession } from './new-session.ts'
import { submitHome } from './submit-home.ts'

const key = '0b6f1c1e-7a55-4c0e-9d53-3f0a8e1b2c4d'
/**
 * `files(1, 2)` gives `f0` of one byte and `f1` of two.
 */
const files = (...sizes: number[]) => sizes.map((size, index) => ({ name: `f${index}`, bytes: new Uint8Array(size) }))
const submit = (host: TestHost, fields: Partial<HomeSubmission> = {}) =>
  submitHome(host, {
    key,
    revision: 1,
    projectId: 'p1',
    text: '画火山图',
    files: [],
    permission: 'workspace',
    ...fields,
  })

test('a task goes once for its key, with its files and the defaults', async () => {
  const host = await aHost()
  host.settings.defaultExecutionPermission = 'full'
  host.settings.defaultAgentEffort = 'high'
  host.settings.defaultModel = 'm2'
  const task = { files: files(1, 2), permission: 'full' } as const
  // Full permission needs no confirmation here, because it equals the default set above.
  const record = await submit(host, task)
  expect(record).toEqual({ key, sessionId: 'thread-1', projectId: 'p1', status: 'accepted' })
  // The repeated key finds the stored record and returns before anything is sent, so `received`
  // below holds one entry.
  expect(await submit(host, task)).toEqual(record)
  expect(host.received).toMatchObject([{ attachments: ['f0', 'f1'], permission: 'full', effort: 'high', model: 'm2' }])
  expect(host.disk.agentPolicies?.['thread-1']?.multiAgentVersion).toBe('v2')
})

test.each<[string, object]>([
  ['INVALID_INPUT 请输入有效任务内容。', { key: 'short' }],
  ['INVALID_INPUT 请输入有效任务内容。', { text: ' ' }],
  ['INVALID_INPUT 无效推理强度。', { effort: 'max' }],
  ['MODEL_UNAVAILABLE', { model: 'gone' }],
  ['ATTACHMENT_LIMIT', { files: files(20 * MiB + 1) }],
  ['ATTACHMENT_LIMIT', { files: files(...Array(9).fill(1)) }],
  ['ATTACHMENT_LIMIT', { files: [null] }],
  ['CONFIRM_REQUIRED', { permission: 'full' }],
  ['PROJECT_REQUIRED', { projectId: null }],
  ['INVALID_PATH 请选择本地文件夹。', { projectId: null, path: import.meta.filename }],
])('%s changes nothing (%#)', async (expected, fields) => {
  const host = await aHost()
  // A deep copy, since the host's data is changed in place and a plain reference would equal
  // itself.
  const before = structuredClone(host.data)
  expect(await outcomeOf(submit(host, fields))).toContain(expected)
  expect(host.data).toEqual(before)
})

test("a folder's project is found, or made under the submission's key", async () => {
  const known = await aHost()
  const fresh = await aHost()
  // `realpath` strips the trailing `/.`, so the path matches the root of `p1`.
  expect((await submit(known, { projectId: null, path: `${known.folder}/.` })).projectId).toBe('p1')
  expect((await submit(fresh, { projectId: null, path: await temporaryFolder() })).projectId).toBe(`vrd-home:${key}`)
})

// The failure at `stage` comes before the message is queued, so there is no item. The other two
// come after, and there the error code decides between failed and uncertain.
test.each([
  ['stage', new Error('ENOSPC'), 'failed', '任务提交未完成', []],
  ['request', new RuntimeRpcError(-32602), 'failed', '运行时明确拒绝', ['画火山图:failed']],
  ['response', new RuntimeRpcError(-32080), 'uncertain', '暂未确认', ['画火山图:uncertain']],
])('a failure at the wait "%s" is told in the record, and the text stays', async (wait, error, status, text, items) => {
  const host = await aHost()
  host.failAt(wait, error)
  expect(await submit(host, { files: files(1) })).toMatchObject({ status, message: expect.stringContaining(text) })
  expect(host.items).toEqual(items)
  // The text is in one place at a time: in the draft until an item is queued, then in that item.
  expect(draftOf(host.data, host.sessionId).text).toBe(items.length > 0 ? '' : '画火山图')
})

test('a submission that a kill cut off reads as uncertain and is not sent again', async () => {
  const killed = await aHost()
  const restarted = await aHost()
  // The second host takes over what was on disk during the wait for the response, when the record
  // was still `prepared`.
  killed.at('response', () => (restarted.data = killed.disk))
  await submit(killed)
  expect((await submit(restarted)).status).toBe('uncertain')
  expect(restarted.sent).toEqual([])
})

test.each([
  ['homeSubmit', (host: TestHost) => submit(host, { files: files(1), model: 'm1' })],
  ['newSession', newSession],
])('the account switched at any wait of %s: the next one gets nothing of it', async (_, operation) => {
  const whole = await aHost()
  const untouched = structuredClone(whole.data)
  // A run without a switch counts the waits. Then each wait gets a fresh host and one switch, so a
  // wait added later is covered without a change here.
  await operation(whole)
  for (let index = 1; index <= whole.waits.length; index++) {
    const host = await aHost()
    host.onWait = () => host.waits.length === index && host.switchAccount()
    await outcomeOf(operation(host))
    expect(host.data, `wait ${index}`).toEqual(untouched)
    expect(host.runtimes.size, `wait ${index}`).toBe(0)
  }
})

test('an untouched session is used again, with the settings of now', async () => {
  const host = await aHost()
  await newSession(host)
  const first = { id: host.sessionId, connection: host.runtimes.get(host.sessionId) }
  await newSession(host)
  // With equal settings the policy is equal too, so the connection stays open.
  expect(host.runtimes.get(host.sessionId)).toBe(first.connection)

  // The subagent limit is part of the policy and forces a new connection. Model and effort only
  // change the queue.
  host.settings.maxConcurrentSubagents = 3
  host.settings.defaultModel = 'm2'
  host.settings.defaultAgentEffort = 'low'
  await newSession(host)
  expect(host.runtimes.get(first.id)).not.toBe(first.connection)
  expect(host.data.agentPolicies?.[first.id]?.maxConcurrentSubagents).toBe(3)
  expect(host.sessionId).toBe(first.id)
  // A changed model and a changed effort add one each to the revision; the call with equal
  // settings added nothing.
  expect(host.composer).toMatchObject({ model: 'm2', effort: 'low', revision: 2 })

  // A half-written text makes the session count as used, so the next call puts a new one in front
  // of it.
  draftOf(host.data, first.id).text = '写了一半'
  await newSession(host)
  expect(host.data.locals.map(({ id }) => id)).toEqual([host.sessionId, first.id])
})
