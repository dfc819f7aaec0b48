/*
 * Drives a connection end to end, from the first message of a turn to its end, through stops,
 * restarts and failures. A test queues the model's replies, starts a turn and polls until the
 * state shows the expected status. Model requests take the queued replies in order, so the number
 * of requests seen tells how far a turn has got. The message texts then show whether anything was
 * lost or repeated.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/deferred.ts'
import { chunk, startModelEndpoint, streaming } from '../../../tests/support/model-endpoint.ts'
import { runtimeProgram } from '../../../tests/support/runtime/runtime-client.ts'
import { faults, startServices, steps } from '../../../tests/support/services.ts'
import { RuntimeClient } from '../runtime-client.ts'
import { aConnection, aMessage } from './connection.fixture.ts'

const { call, say, silence } = steps
const modelRequest = 'POST /api/model/v1/responses'

/** The real runtime, its proxy and the local services. Only the model is scripted. */
async function aRealConnection() {
  const services = await startServices()
  const setting = await aConnection({
    binary: runtimeProgram,
    serviceOrigin: services.origin,
    createClient: launch => new RuntimeClient(launch, 'test'),
  })
  const { connection, world } = setting
  world.settings = { apiKey: services.tokenFor(), apply_patch_tool_type: 'freeform' }
  // Keeps the texts of user and agent messages in the order shown, and leaves out tool items. It
  // reads this setting's connection unless given another, such as one reopened after a restart.
  const texts = ({ state } = connection) => state.items.flatMap(({ type, text }) => (type.endsWith('Message') ? [text] : []))
  // A turn runs on after `start` has resolved, so its end must be polled. The state is fetched
  // anew at every poll, since the connection may replace the whole object.
  const ends = (status: string) => expect.poll(() => connection.state).toMatchObject({ status })
  return { ...setting, services, texts, ends }
}

test('a task with a file, an approval, a steer and a stop is whole after a restart, and goes on', async () => {
  const { connection, services, folder, reconnect, texts, ends } = await aRealConnection()
  const steered = deferred<void>()
  // The first turn takes four replies: patch, command, the held answer, and the answer to the
  // steer. The fifth never finishes, so that there is something to stop, and the sixth is left for
  // the reopened connection.
  services.model.next(
    [call('apply_patch', { patch: '*** Begin Patch\n*** Add File: report.md\n+Two genes.\n*** End Patch' })],
    [call('run_command', { command: 'touch granted', outside_sandbox: true })],
    [silence(steered.promise), say('写好了')],
    [say('已改为英文')],
    [silence()],
    [say('还在')],
  )
  await connection.start(aMessage({ text: '写报告', clientUserMessageId: 'first' }))
  // The command asks to leave the sandbox, so the turn waits here for a decision. The patch before
  // it leaves no approval open.
  await expect.poll(() => connection.state.approvals).toHaveLength(1)
  await connection.approve({ id: connection.state.approvals[0]?.id ?? '', decision: 'accept' })
  // A third request means that both tool calls are done and the held reply is open, so the steer
  // reaches a turn that still runs.
  await expect.poll(() => services.requests(modelRequest)).toHaveLength(3)
  await connection.steer(aMessage({ text: '用英文', clientUserMessageId: 'steer' }))
  // Released only after the steer was taken. Earlier, the turn could complete first and leave
  // nothing to steer.
  steered.resolve()
  await ends('completed')
  expect((await readdir(folder)).sort()).toEqual(['granted', 'report.md'])

  await connection.start(aMessage({ text: '再想想' }))
  // Four requests of the first turn and the silent one of this turn make five.
  await expect.poll(() => services.requests(modelRequest)).toHaveLength(5)
  // With `true`, a stop that stays in doubt throws, so a returned state also means that the stop
  // was confirmed.
  const { status, threadId } = await connection.stop(true)
  expect(status).toBe('interrupted')
  const shown = texts()
  expect(shown).toEqual(['写报告', '写好了', '用英文', '已改为英文', '再想想'])
  await connection.close()

  const reopened = await reconnect()
  await reopened.openKnownThread(String(threadId))
  // The receipt is found by the client's own message id, which was given before the restart.
  expect(await reopened.checkMessageReceipt('steer')).toMatchObject({ state: 'accepted' })
  await reopened.start(aMessage({ text: '在吗' }))
  await expect.poll(() => texts(reopened)).toEqual([...shown, '在吗', '还在'])
  expect(services.refusals).toEqual([])
})

test('the turn of a runtime that went away goes on in a new one', async () => {
  const { connection, services, texts, ends } = await aRealConnection()
  // The first reply hangs, so the runtime dies in the middle of a turn. The second is for the turn
  // that goes on.
  services.model.next([silence()], [say('完成')])
  const { turnId } = await connection.start(aMessage())
  await expect.poll(() => services.requests(modelRequest)).toHaveLength(1)
  // The cast reaches into the client's inner fields for the process id, so this line depends on
  // how the client holds its process.
  const pid = (connection.queryClient as unknown as { process: { child: { pid: number } } }).process.child.pid
  process.kill(pid, 'SIGKILL')
  await ends('failed')
  expect(await connection.reconcileTask(turnId, 1, new AbortController().signal, true)).toMatchObject({ state: 'running' })
  await ends('completed')
  // The user's message appears once: the turn was continued, not sent again.
  expect(texts()).toEqual(['分析', '完成'])
})

test('a stream that the gateway cuts is taken up again without a second run of the model', async () => {
  const { connection, services, heard, texts, ends } = await aRealConnection()
  // Collected from before the start, so that an early event is not missed. The array fills while
  // it is polled.
  const recoveries = heard('recovery-needed')
  // Just one reply is queued, so a second run of the model would find no scripted answer.
  services.model.next([say('这一回答只生成一次')])
  services.faults.next(modelRequest, faults.cutAfter(3))
  await connection.start(aMessage())
  await expect.poll(() => recoveries).toHaveLength(1)
  await connection.recoverModelStreams(new AbortController().signal)
  await ends('completed')
  expect(texts()).toEqual(['分析', '这一回答只生成一次'])
})

test('a failure of the gateway is shown, and the next message is answered', async () => {
  const { connection, services, texts, ends } = await aRealConnection()
  services.model.next([steps.fail('MODEL_STREAM_FAILED')], [say('好了')])
  await connection.start(aMessage())
  await ends('failed')
  expect(connection.state).toMatchObject({ error: expect.any(String), modelFailure: { code: 'MODEL_STREAM_FAILED' } })
  await connection.start(aMessage({ text: '重试' }))
  await ends('completed')
  expect(texts().at(-1)).toBe('好了')
})

test('an endpoint of the user’s own answers through the direct proxy', async () => {
  const { connection, world, texts, ends } = await aRealConnection()
  const endpoint = await startModelEndpoint(streaming(chunk({ content: '你好' }), chunk({}, 'stop'), '[DONE]'))
  // Replaces the settings before the turn starts. Nothing is queued for the scripted model, so the
  // answer has to come from this endpoint.
  world.settings = { transport: 'direct', protocol: 'chat_completions', url: endpoint.url, apiKey: 'key', model: 'local' }
  await connection.start(aMessage())
  await ends('completed')
  expect(texts()).toEqual(['分析', '你好'])
})
