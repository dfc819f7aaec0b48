/*
 * Drives a connection through whole turns, with a runtime in processes of its own and a model
 * endpoint whose answers the tests script. Answers are queued before the message that uses them
 * up. Since `start` resolves while the turn still runs, the tests then wait on the state, on an
 * event or on the count of model requests before they go on. Faults come from three sides: killed
 * processes, stopped services and cut streams. What has to survive them is the thread, the
 * receipts and the order of the texts.
 */
import { readdir } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { processesNaming } from '../../../tests/support/machine/processes.ts'
import { chunk, startModelEndpoint, streaming } from '../../../tests/support/services/model-endpoint.ts'
import { faults, steps } from '../../../tests/support/services.ts'
import { aWorkplace, untilTurnEnds } from './agent-connection.fixture.ts'
import type { AgentConnection } from './agent-connection.ts'
import { aResumption } from './scripted-connection.fixture.ts'

/**
 * The text doubles as the client id unless a second argument is given. That is why
 * `checkMessageReceipt('开始')` can ask by text, and why two messages with the same text in one
 * conversation need explicit ids.
 */
const message = (text: string, clientUserMessageId = text) => ({ text, attachments: [], clientUserMessageId })
/**
 * Keeps the items whose type ends in `Message`, in the order of the state, so a sent message and
 * its answer stand side by side while `commandExecution` and `fileChange` drop out.
 */
const textsOf = ({ state }: AgentConnection) =>
  state.items.flatMap(({ type, text }) => (type.endsWith('Message') ? [text] : []))
/**
 * One key for two uses: counting the requests that reached the endpoint, and choosing the request
 * that the next fault hits.
 */
const modelRequest = 'POST /api/model/v1/responses'

test('a task leaves its files, and another connection reads it all again and goes on', async () => {
  const { services, project, connect } = await aWorkplace()
  const first = await connect()
  await first.start(message('请分析示例数据并生成报告'))
  await untilTurnEnds(first)
  // Deliverables may still be pending when the turn has ended, hence a poll and not a plain check.
  await expect.poll(() => first.state.deliverablesPendingTurns).toEqual([])

  expect(first.state).toMatchObject({ status: 'completed', error: undefined, turnId: null })
  expect(first.state.items.map(({ type }) => type)).toEqual(expect.arrayContaining(['commandExecution', 'fileChange']))
  expect(await readdir(project)).not.toEqual([])

  // Taken before `close`, which puts a default state in place of this one.
  const { threadId, items } = first.state
  await first.close()
  const second = await connect()
  await second.openKnownThread(threadId ?? '')
  // History comes in pages. The items equal those of the first connection only once no cursor is
  // left.
  while (second.historyCursor) await second.moreHistory()
  expect(second.state.items).toEqual(items)

  services.model.next([steps.say('还在。')])
  await second.start(message('还在吗'))
  await untilTurnEnds(second)
  expect(second.state).toMatchObject({ threadId, status: 'completed' })
  expect(second.state.items.at(-1)?.text).toBe('还在。')
})

test('a stop ends the turn and its runtime, and the next message starts a new one', async () => {
  const { services, userData, connect } = await aWorkplace()
  const connection = await connect()
  // The silence after the text keeps the turn open, so that there is something to stop.
  services.model.next([steps.say('我先想一想'), steps.silence()])
  await connection.start(message('慢慢来'))
  await expect.poll(() => connection.state.items.at(-1)?.text).toBe('我先想一想')
  // A second `start` during a turn is rejected, not queued, so this text plays no part in what
  // follows.
  await expect(connection.start(message('再来'))).rejects.toMatchObject({ code: 'BUSY' })

  // Two stops at once must both resolve. With `true` a stop rejects when it is in doubt, so
  // resolving means that it was confirmed.
  await Promise.all([connection.stop(true), connection.stop(true)])
  expect(connection.state).toMatchObject({ status: 'interrupted', turnId: null, error: undefined })
  // The runtime itself has to be gone, not just the turn, so the next `start` must bring up
  // another one.
  expect(await processesNaming(userData)).toEqual([])

  services.model.next([steps.say('好了。')])
  await connection.start(message('继续'))
  await untilTurnEnds(connection)
  expect(connection.state.status).toBe('completed')
})

test('a turn whose runtime was killed goes on under its id after a recovery', async () => {
  const { services, userData, connect } = await aWorkplace()
  const connection = await connect()
  const needed = vi.fn()
  connection.events.on('recovery-needed', needed)
  services.model.next([steps.say('一半'), steps.silence()])
  await connection.start(message('开始'))
  await expect.poll(() => connection.state.items.at(-1)?.text).toBe('一半')
  const { threadId, turnId } = connection.state

  // Killed from outside, so the connection learns of it only by losing its runtime.
  for (const running of await processesNaming(userData)) running.kill()
  // The nested array stands for exactly one event with one argument, which names the turn that was
  // cut off.
  await expect.poll(() => needed.mock.calls).toEqual([[{ threadId, turnId }]])
  expect(connection.state).toMatchObject({ status: 'failed', error: '连接暂时中断，消息和执行记录已保留。' })

  services.model.next([steps.say('另一半')])
  expect(await connection.reconcileTask(aResumption(turnId))).toEqual({ state: 'running' })
  await untilTurnEnds(connection)
  expect(connection.state).toMatchObject({ status: 'completed', error: undefined })
  // The item id carries the old turn id, which shows that the second half belongs to the same turn
  // and not to a new one.
  expect(connection.state.items.at(-1)).toMatchObject({ text: '另一半', id: expect.stringContaining(`${turnId}:`) })
  expect(await connection.checkMessageReceipt('开始')).toMatchObject({ state: 'accepted' })
})

test('a turn that cannot reach the services does not block the session once they are back', async () => {
  const { services, connect } = await aWorkplace()
  const connection = await connect()
  const parked = vi.fn()
  connection.events.on('recovery-needed', parked)
  // The services go down from within the hook, so everything that `start` does before it still
  // finds them up.
  await connection.start(message('一'), { onMessageDispatch: () => services.stop() })
  await expect.poll(() => parked.mock.calls).not.toEqual([])
  // With the services away the stop can't be confirmed and rejects. The doubt must not block the
  // message after `resume`.
  await expect(connection.stop(true)).rejects.toMatchObject({ code: 'TASK_STOP_UNCONFIRMED' })

  await services.resume()
  services.model.next([steps.say('回来了。')])
  await connection.start(message('二'))
  await untilTurnEnds(connection)
  expect(connection.state.status).toBe('completed')
})

test('a task with a file, an approval, a steer and a stop is whole after a restart, and goes on', async () => {
  const { services, project, connect } = await aWorkplace()
  const connection = await connect()
  // Holds back the third answer until the steer is in.
  const steered = deferred<void>()
  // One array answers one model request, in order: the patch, the command, the held answer, the
  // reply to the steer, the silence to be stopped, and the answer after the reopening. The counts
  // 3 and 5 awaited below are positions in this list.
  services.model.next(
    [steps.call('apply_patch', { patch: '*** Begin Patch\n*** Add File: report.md\n+Two genes.\n*** End Patch' })],
    [steps.call('run_command', { command: 'touch granted', outside_sandbox: true })],
    [steps.silence(steered.promise), steps.say('写好了')],
    [steps.say('已改为英文')],
    [steps.silence()],
    [steps.say('还在')],
  )
  await connection.start(message('写报告', 'first'))
  await expect.poll(() => connection.state.approvals).toHaveLength(1)
  await connection.approve({ id: connection.state.approvals[0]?.id ?? '', decision: 'accept' })
  // The third request is the one that waits for `steered`. Steering earlier would reach the turn
  // before that answer is under way, and the order of texts checked below would no longer be
  // certain.
  await expect.poll(() => services.requests(modelRequest)).toHaveLength(3)
  await connection.steer(message('用英文', 'steer'))
  steered.resolve()
  await untilTurnEnds(connection)
  // `readdir` promises no order, hence the sort. `granted` exists only if the approved command
  // really ran.
  expect((await readdir(project)).sort()).toEqual(['granted', 'report.md'])

  await connection.start(message('再想想'))
  await expect.poll(() => services.requests(modelRequest)).toHaveLength(5)
  const { status, threadId } = await connection.stop(true)
  expect(status).toBe('interrupted')
  const shown = textsOf(connection)
  // The steer stands before '写好了' because it was taken in while that answer was still held back.
  expect(shown).toEqual(['写报告', '用英文', '写好了', '已改为英文', '再想想'])
  await connection.close()

  const reopened = await connect()
  await reopened.openKnownThread(String(threadId))
  expect(await reopened.checkMessageReceipt('steer')).toMatchObject({ state: 'accepted' })
  await reopened.start(message('在吗'))
  await expect.poll(() => textsOf(reopened)).toEqual([...shown, '在吗', '还在'])
  expect(services.refusals).toEqual([])
})

test('a stream that the gateway cuts is taken up again without a second run of the model', async () => {
  const { services, connect } = await aWorkplace()
  const connection = await connect()
  const parked = vi.fn()
  connection.events.on('recovery-needed', parked)
  // Just one answer is queued, so the full text at the end has to come from this one run.
  services.model.next([steps.say('这一回答只生成一次')])
  services.faults.next(modelRequest, faults.cutAfter(3))
  await connection.start(message('分析'))
  await expect.poll(() => parked.mock.calls).toHaveLength(1)
  // The event only announces the break. The stream is taken up by this call.
  await connection.recoverModelStreams(new AbortController().signal)
  await untilTurnEnds(connection)
  expect(textsOf(connection)).toEqual(['分析', '这一回答只生成一次'])
})

test('a turn whose stream stays broken is stopped for certain, and can be resumed', async () => {
  const { services, connect } = await aWorkplace()
  const connection = await connect()
  const parked = vi.fn()
  connection.events.on('recovery-needed', parked)
  // The first answer is the one that gets cut, the second is for the resumed turn.
  services.model.next([steps.say('一半')], [steps.say('另一半')])
  services.faults.next(modelRequest, faults.cutAfter(3))
  await connection.start(message('开始'))
  await expect.poll(() => parked.mock.calls).toHaveLength(1)
  // Kept now, because a stop sets `turnId` in the state to null.
  const { turnId } = connection.state

  // Goes before the stop, which then resolves although the stream never came back.
  await connection.fenceRecovery()
  expect(await connection.stop(true)).toMatchObject({ status: 'interrupted', error: undefined })
  expect(connection.state.turnTimings?.[turnId ?? '']).toMatchObject({ completedAt: expect.any(Number) })
  expect(await connection.reconcileTask(aResumption(turnId))).toEqual({ state: 'running' })
  await untilTurnEnds(connection)
  expect(textsOf(connection).at(-1)).toBe('另一半')
})

test('a failure of the gateway is shown, and the next message is answered', async () => {
  const { services, connect } = await aWorkplace()
  const connection = await connect()
  // The failure ends the turn by itself: the next `start` needs neither a stop nor a recovery
  // first.
  services.model.next([steps.fail('MODEL_STREAM_FAILED')], [steps.say('好了')])
  await connection.start(message('分析'))
  await untilTurnEnds(connection)
  expect(connection.state).toMatchObject({ error: expect.any(String), modelFailure: { code: 'MODEL_STREAM_FAILED' } })
  await connection.start(message('重试'))
  await untilTurnEnds(connection)
  expect(textsOf(connection).at(-1)).toBe('好了')
})

test('an endpoint of the user’s own answers through the direct proxy', async () => {
  const { connect } = await aWorkplace()
  // The text, a chunk with the finish reason and the end marker make up one complete streamed
  // answer.
  const endpoint = await startModelEndpoint(streaming(chunk({ content: '你好' }), chunk({}, 'stop'), '[DONE]'))
  const settings = { url: `${endpoint.origin}/v1`, apiKey: 'key', model: 'local' }
  const connection = await connect({
    models: { read: async () => ({ ...settings, transport: 'direct', protocol: 'chat-completions' }) },
  })
  await connection.start(message('分析'))
  await untilTurnEnds(connection)
  expect(textsOf(connection)).toEqual(['分析', '你好'])
})
