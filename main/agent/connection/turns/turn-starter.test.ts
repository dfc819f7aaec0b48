/*
 * Runs starts and steers on a connection whose runtime is scripted, and checks both the requests
 * that reach the runtime and the state that the user sees. Most tests bend one answer, by holding,
 * refusing or replacing it, and then look at what the connection made of it. Held answers fix the
 * order of events that would otherwise race. The tests share no connection; each makes its own.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { noRolloutText, rpcErrorCodes } from '../../../../common/runtime/index.ts'
import { makeAgentPolicy } from '../../../../common/settings/index.ts'
import { anExchange } from '../../../../tests/support/scripted-runtime/index.ts'
import { wasNotSubmitted } from '../../runtime-errors.ts'
import { aCommandApproval, aConnection, aMessage, aRunningTurn } from '../scripted-connection.fixture.ts'

const png = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')

test('a thread is known to the caller before its first message leaves, and the next turn resumes it', async () => {
  const { connection, runtime } = await aConnection()
  const sentBefore: number[] = []
  // Notes how many turn/start requests had left when a hook ran. Two zeros mean that both hooks
  // came before the message.
  const note = async () => void sentBefore.push(runtime.requests('turn/start').length)
  const hooks = { onThreadStarted: note, onMessageDispatch: note }
  // The id is needed here, since onMessageDispatch is skipped for a message without one.
  const { threadId } = await connection.start(aMessage({ clientUserMessageId: 'm' }), hooks)
  expect(sentBefore).toEqual([0, 0])

  runtime.endTurn(String(threadId))
  // Changed between the turns, so the second request must show the new policy on the same thread.
  // Its effort 'high' reaches the runtime as 'max'.
  connection.permission = 'full'
  await connection.start(aMessage({ effort: 'high' }))
  expect(runtime.requests('thread/start')).toHaveLength(1)
  expect(runtime.requests('turn/start')).toMatchObject([
    { threadId, effort: 'high', approvalPolicy: 'on-request', sandboxPolicy: { type: 'workspaceWrite' } },
    { threadId, effort: 'max', approvalPolicy: 'never', sandboxPolicy: { type: 'dangerFullAccess' } },
  ])
})

// Each row gives a message, the model settings in force and the expected code. The text of 50001
// characters is one over the limit.
test.each([
  ['a blank text', { text: ' ' }, {}, 'INVALID_INPUT'],
  ['too long a text', { text: 'x'.repeat(50_001) }, {}, 'INVALID_INPUT'],
  ['an unknown attachment', { attachments: ['gone'] }, {}, 'INVALID_ATTACHMENT'],
  [
    'an effort that the model lacks',
    { effort: 'high' as const },
    { reasoningEfforts: ['low' as const] },
    'MODEL_EFFORT_UNAVAILABLE',
  ],
  ['a model that the account lacks', { model: 'other' }, { model: 'vrd-default' }, 'MODEL_UNAVAILABLE'],
])('%s is refused before any runtime starts', async (_, message, settings, code) => {
  const { connection, runtime, world } = await aConnection()
  world.settings = settings
  await expect(connection.start(aMessage(message))).rejects.toMatchObject({ code })
  // Still idle, because the status moves to starting only once all the checks in prepare have
  // passed.
  expect(connection.state.status).toBe('idle')
  expect(runtime.clients.length).toBe(0)
})

test('a picture goes as a picture and a table as the path of its copy, each only once', async () => {
  const { connection, runtime } = await aConnection()
  const picture = await connection.addAttachment({ name: 'gel.png', bytes: png })
  const table = await connection.addAttachment({ name: 'counts.csv', bytes: Buffer.from('a,b') })
  // With an empty text there is no text part for it, so the two files are the whole input, in the
  // order of their ids.
  const message = aMessage({ text: '', attachments: [picture.id, table.id] })
  await connection.start(message)
  expect(runtime.requests('turn/start')[0]?.input).toMatchObject([
    { type: 'localImage' },
    { type: 'text', text: expect.stringContaining('用户附件 "counts.csv"，本地只读输入副本路径：') },
  ])
  // The successful start forgot its attachments, so their ids no longer resolve. The turn is
  // running, so the steer gets as far as resolving them.
  await expect(connection.steer(message)).rejects.toMatchObject({ code: 'INVALID_ATTACHMENT' })
})

test('a second start is refused while the first waits, and while its turn runs', async () => {
  const { connection } = await aConnection()
  const first = connection.start(aMessage())
  // The second start is refused at once, not queued behind the first.
  await expect(connection.start(aMessage())).rejects.toThrow('另一项操作正在进行')
  await first
  // By now the first call has returned, and it is the running turn that refuses.
  await expect(connection.start(aMessage())).rejects.toThrow('任务正在执行')
})

// The last column says whether the message surely never reached the runtime. With an unknown
// outcome it may have, so sending it again could repeat it.
test.each([
  ['refused', rpcErrorCodes.invalidRequest, true],
  ['of unknown outcome', rpcErrorCodes.submissionUnknown, false],
])('a start that is %s fails once, keeps its thread and ends its runtime', async (_, code, mayBeSentAgain) => {
  const { connection, runtime, heard } = await aConnection()
  const reports = heard('error-report')
  const executions = heard('execution-status')
  runtime.refuseNext('turn/start', 'no', code)
  expect(wasNotSubmitted(await connection.start(aMessage()).catch(error => error))).toBe(mayBeSentAgain)
  // Polled, because the runtime may still be ending when the start has already failed.
  await expect.poll(() => connection.connected).toBe(false)
  expect(connection.state).toMatchObject({ status: 'failed', threadId: expect.any(String) })
  // One start gives one pair of events. No turn id was known, so the failure is told as
  // start-failed.
  expect(executions.map(({ kind }) => kind)).toEqual(['started', 'start-failed'])
  expect(reports).toHaveLength(1)

  // The failure does not block the connection: a new start runs and clears the old error.
  await connection.start(aMessage())
  expect(connection.state).toMatchObject({ status: 'running', error: undefined })
})

test('an answer that comes after its turn has ended does not bring the turn back', async () => {
  const { connection, runtime } = await aConnection()
  // Holds back the answer to turn/start, so that the end of the turn is heard first.
  const answer = runtime.holdNextAnswer('turn/start')
  const starting = connection.start(aMessage())
  await answer.arrived
  runtime.endTurn(String(connection.state.threadId))
  answer.release()
  // Had begin gone on after the late answer, the state would be running with a turn id that has
  // already ended.
  expect(await starting).toMatchObject({ status: 'completed', turnId: null })
})

test('a thread without a rollout is made anew only if it never had a turn', async () => {
  const { connection, runtime, folder } = await aConnection()
  // The first thread has one earlier exchange and the second has none. Both get the same refusal,
  // so only the history can make the difference.
  for (const turns of [[anExchange('earlier')], []]) {
    const { id } = runtime.addThread({ cwd: folder, turns })
    await connection.stop()
    await connection.openKnownThread(id)
    runtime.refuseNext('thread/resume', noRolloutText + id)
    // The thread with history is expected to fail here. The state below tells the two cases apart.
    await connection.start(aMessage()).catch(() => {})
    // An id that stayed means that the history was kept. The empty thread is replaced by a new
    // one, which then runs.
    expect(connection.state.threadId === id).toBe(turns.length > 0)
    expect(connection.state.status).toBe(turns.length > 0 ? 'failed' : 'running')
  }
})

test('a thread with a retired tool can be read but takes no turn', async () => {
  const { connection, runtime, folder, dependencies } = await aConnection()
  const home = join(dependencies.homeRoot, 'alice')
  const thread = runtime.addThread({ cwd: folder, path: join(home, 'rollout.jsonl'), turns: [anExchange('old')] })
  // The retired tool is found through the thread's own file, whose first record names the tools it
  // was made with.
  const payload = { id: thread.id, dynamic_tools: [{ name: 'vrd_skill_read' }] }
  await mkdir(home, { recursive: true })
  await writeFile(thread.path, `${JSON.stringify({ type: 'session_meta', payload })}\n`)

  const state = await connection.openKnownThread(thread.id)
  expect(state).toMatchObject({
    status: 'idle',
    error: expect.stringContaining('已停用的技能工具'),
    items: { length: 2 },
  })
  // Opening only shows the notice. The start turns it into an error, before thread/resume is sent.
  await expect(connection.start(aMessage())).rejects.toMatchObject({ code: 'HISTORY_TOOLS_RETIRED' })
  expect(runtime.requests('thread/resume')).toEqual([])
})

// The runtime can observe children but offers only the message operation, which is not enough for
// a policy with sub-agents.
test('sub-agents need a runtime that can control them', async () => {
  const { connection, runtime } = await aConnection({ executionPolicy: makeAgentPolicy(2) })
  runtime.next('agent/capabilities/read', () => ({
    protocolVersion: 1,
    observesChildren: true,
    controlOperations: ['message'],
  }))
  await expect(connection.start(aMessage())).rejects.toMatchObject({ code: 'AGENT_RUNTIME_REQUIRED' })
})

test('a steer joins the running turn, but not while the user owes a decision or with another model', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  await connection.steer(aMessage({ text: '用对数坐标' }))
  // The request names the turn it is meant for, so it cannot join a later one unnoticed.
  expect(runtime.requests('turn/steer')).toMatchObject([{ expectedTurnId: turn.turnId }])
  await expect(connection.steer(aMessage({ model: 'other' }))).rejects.toMatchObject({ code: 'MODEL_SWITCH_BUSY' })
  // Not awaited, since the approval stays unanswered. While it is open, a steer is refused.
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(turn))
  await expect(connection.steer(aMessage())).rejects.toMatchObject({ code: 'STEER_UNAVAILABLE' })
})
