/*
 * Drives a connection through a scripted runtime and checks what the notifications leave in its
 * state and in the events it emits. Most tests start from a running turn, send notifications in a
 * chosen order and then read `connection.state`. Listeners made with `heard` collect events from
 * that point on, so where they are set up decides what is counted. Effects that finish later, such
 * as the connection closing, are polled for.
 */
import { expect, test } from 'vitest'
import { aQuestion } from '../../../../common/questions/questions.fixture.ts'
import type { TurnError, TurnStatus } from '../../../../common/runtime/index.ts'
import { aRuntimeItem, aRuntimeTurn } from '../../../../tests/support/scripted-runtime/index.ts'
import { aCommandApproval, aMessage, aRunningTurn } from '../scripted-connection.fixture.ts'

const brokenStream: TurnError = {
  message: 'cut',
  divurErrorInfo: 'responseStreamDisconnected',
  additionalDetails: null,
}

test('a delta replaces its own item and no other, and texts stop growing', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  const send = (method: 'item/plan/delta' | 'item/commandExecution/outputDelta', delta: string) =>
    runtime.notify(method, { ...turn, itemId: method, delta })
  send('item/plan/delta', 'head')
  // Kept to show later that the reducers made new lists and items and left this one as it was.
  const before = connection.state.items
  send('item/plan/delta', 'x'.repeat(200_000))
  send('item/commandExecution/outputDelta', 'x'.repeat(200_000))
  send('item/commandExecution/outputDelta', 'tail')

  const [message, plan, command] = connection.state.items
  // `toBe` compares identity: an item that the deltas don't concern must remain the very same
  // object.
  expect(message).toBe(before[0])
  expect(before[1]?.text).toBe('head')
  expect(plan?.type).toBe('plan')
  expect(plan?.text.slice(0, 4)).toBe('head')
  // `head` and 200,000 further characters make 200,004, so the plan loses its last four. It keeps
  // its beginning, whereas command output keeps its end, where `tail` is.
  expect(plan?.text.length).toBe(200_000)
  expect(command?.detail?.slice(-4)).toBe('tail')
  expect(command?.detail?.length).toBe(200_000)
})

test('streamed reasoning outlasts a completion that comes without it', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  // Index 2 is accepted, and the two places before it are filled with empty strings. Index 1024 is
  // above the highest one allowed, 1023, so its delta is dropped.
  for (const contentIndex of [2, 1024]) {
    runtime.notify('item/reasoning/textDelta', { ...turn, itemId: 'r', contentIndex, delta: '先标准化' })
  }
  // Both lists arrive empty, so the status must come from this message and the content from what
  // was streamed.
  runtime.notify('item/completed', { ...turn, item: aRuntimeItem('reasoning', { id: 'r', summary: [], content: [] }) })
  expect(connection.state.items.at(-1)).toMatchObject({
    status: 'completed',
    reasoning: { content: ['', '', '先标准化'] },
  })
})

test('a patch is updated only until it is over', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  const changesOf = (path: string) => [{ path, kind: { type: 'add' as const }, diff: '+a' }]
  const shown = () => JSON.stringify(connection.state.items.at(-1)?.fileChange)
  runtime.notify('item/fileChange/patchUpdated', { ...turn, itemId: 'p', changes: changesOf('draft.md') })
  expect(shown()).toContain('draft.md')
  runtime.notify('item/completed', {
    ...turn,
    item: aRuntimeItem('fileChange', { id: 'p', changes: changesOf('final.md') }),
  })
  // By now the item is completed, so this change must not replace `final.md`.
  runtime.notify('item/fileChange/patchUpdated', { ...turn, itemId: 'p', changes: changesOf('late.md') })
  expect(shown()).toContain('final.md')
})

test('of a finished turn only completed items still count, and nothing of another thread or an old runtime', async () => {
  const { connection, runtime, turn, threadId, turnId, heard } = await aRunningTurn()
  // The turn ends before the listener is added, so `changes` holds only what the late messages
  // cause.
  runtime.endTurn(threadId)
  const changes = heard('change')
  const item = aRuntimeItem('agentMessage', { text: '完成', phase: 'final_answer' })
  runtime.notify('item/agentMessage/delta', { ...turn, itemId: item.id, delta: 'late' })
  runtime.notify('turn/started', { threadId, turn: aRuntimeTurn({ id: turnId, status: 'inProgress' }) })
  // Ending the same turn a second time must not be announced again.
  runtime.endTurn(threadId)
  runtime.notify('item/completed', { threadId: 'another', turnId, item })
  expect(changes).toHaveLength(0)

  // Unlike a delta or a start, a completion still counts after the end of its turn, as it may
  // bring the final text.
  runtime.notify('item/completed', { ...turn, item })
  await connection.stop()
  // Emitted on the client itself, after the stop, to show that the connection no longer listens to
  // it.
  runtime.client.events.emit('notification', {
    method: 'item/completed',
    params: { ...turn, item: { ...item, id: 'ghost' } },
  })
  expect(connection.state.items.map(({ text }) => text)).toEqual(['分析', '完成'])
})

// Each row holds the reported status, the status the connection ends with and the telemetry names.
// An interrupted turn sends no telemetry, and `cancelled` is handled as a failure.
test.each([
  ['completed', 'completed', ['turn_completed']],
  ['interrupted', 'interrupted', []],
  ['failed', 'failed', ['turn_failed']],
  ['cancelled', 'failed', ['turn_failed']],
])('a turn that ends as %s is %s', async (reported, status, counted) => {
  const { connection, runtime, threadId, heard } = await aRunningTurn()
  const executions = heard('execution-status')
  const telemetry = heard('telemetry')
  runtime.endTurn(threadId, { status: reported as TurnStatus })
  expect(connection.state).toMatchObject({ status, turnId: null })
  expect(executions).toMatchObject([{ kind: 'terminal', status }])
  expect(telemetry.map(({ name }) => name)).toEqual(counted)
})

test('an error that the runtime will retry is not shown; a final one stops the turn, which counts as failed', async () => {
  const { connection, runtime, turn, heard } = await aRunningTurn()
  const reports = heard('error-report')
  const executions = heard('execution-status')
  runtime.notify('error', { ...turn, error: brokenStream, willRetry: true })
  expect(connection.state.error).toBeUndefined()

  runtime.notify('error', { ...turn, error: brokenStream, willRetry: false })
  // The stop that follows a final error isn't finished when `notify` returns, hence the poll.
  await expect.poll(() => connection.connected).toBe(false)
  expect(connection.state).toMatchObject({
    status: 'failed',
    error: reports[0]?.message,
    errorRecordId: reports[0]?.id,
  })
  // One report and one terminal status are expected: neither the retried error nor the stop may
  // add another.
  expect(reports).toMatchObject([{ errorCode: 'MODEL_STREAM_DISCONNECTED', turnId: turn.turnId }])
  expect(executions).toMatchObject([{ kind: 'terminal', status: 'failed' }])
})

test('a question that cannot be saved ends the turn, and the user is told why', async () => {
  const { connection, runtime, turn } = await aRunningTurn({
    hitlPersist: () => Promise.reject(new Error('disk full')),
  })
  const questions = { purpose: 'decision', questions: [aQuestion()] }
  // The reply is not awaited, because the test looks at what the failed save does to the turn.
  void runtime.ask('item/tool/call', { ...turn, callId: 'q', tool: 'request_user_input', arguments: questions })
  await expect.poll(() => connection.connected).toBe(false)
  expect(connection.state).toMatchObject({ status: 'failed', error: expect.stringContaining('提问未能建立') })
})

test('a message sent right after a failed turn gets a new runtime, not the one that is being stopped', async () => {
  const { connection, runtime, threadId } = await aRunningTurn()
  runtime.endTurn(threadId, { status: 'failed', error: brokenStream })
  // Started without waiting for the old client to close. The list of clients then shows the first
  // one disconnected and a second one in use.
  expect(await connection.start(aMessage())).toMatchObject({ status: 'running', error: undefined })
  expect(runtime.clients.map(client => client.connected)).toEqual([false, true])
})

test('files that an earlier turn could not confirm are told of, and do not end the turn that runs now', async () => {
  const { connection, runtime, threadId, turn } = await aRunningTurn()
  const registration = { tool: 'report_deliverables', arguments: {}, contentItems: null, success: true }
  runtime.notify('item/completed', { ...turn, item: aRuntimeItem('dynamicToolCall', registration) })
  // Holding this answer keeps the work on the first turn's files open until the second turn is
  // running.
  const history = runtime.holdNextAnswer('thread/items/list')
  runtime.endTurn(threadId)
  await connection.start(aMessage())
  history.release()
  await expect.poll(() => connection.state.error).toContain('交付文件清单')
  expect(connection.state.status).toBe('running')
  expect(connection.connected).toBe(true)
  // The later stop gives `interrupted`, which shows that the second turn was still running after
  // the message about the first.
  await connection.stop()
  expect(connection.state.status).toBe('interrupted')
})

test('an approval that the runtime withdraws can no longer be given', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(turn))
  const id = connection.state.approvals[0]?.id ?? ''
  // The approval's id serves as the request id, which is what the reader uses to remove it.
  runtime.notify('serverRequest/resolved', { requestId: id } as never)
  expect(connection.state.approvals).toEqual([])
  await expect(connection.approve({ id, decision: 'accept' })).rejects.toMatchObject({ code: 'STALE_APPROVAL' })
})

test('the runtime’s own question is answered by question id', async () => {
  const { connection, runtime, turn } = await aRunningTurn()
  const questions = [{ id: 'organism', question: '物种？' }]
  const reply = runtime.ask('item/tool/requestUserInput', { ...turn, itemId: 'q', questions })
  await connection.approve({
    id: connection.state.approvals[0]?.id ?? '',
    decision: 'answer',
    answers: { organism: '小鼠' },
  })
  // The single answer is wrapped in a list under its question's id, the shape the runtime
  // receives.
  expect(await reply).toEqual({ result: { answers: { organism: { answers: ['小鼠'] } } } })
})

test('a plan that has not changed is not saved again', async () => {
  const { runtime, turn, heard } = await aRunningTurn()
  const saves = heard('interactions')
  // The second `pending` equals the first and is skipped, so three updates give two saves.
  for (const status of ['pending', 'pending', 'completed'] as const) {
    runtime.notify('turn/plan/updated', { ...turn, explanation: null, plan: [{ step: '读表', status }] })
  }
  expect(saves).toHaveLength(2)
})
