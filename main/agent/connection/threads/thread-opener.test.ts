/*
 * Checks how a connection recovers a turn after the runtime crashed, after the turn failed, or
 * after an answer was lost. A scripted runtime plays the other side. Most tests start from a turn
 * whose runtime has died, set the answer to the recovery request first and then run the recovery,
 * since the answer has to be waiting when the request arrives.
 */
import { expect, test } from 'vitest'
import { aRuntimeItem } from '../../../../tests/support/scripted-runtime/index.ts'
import { aConnection, aMessage, aResumption, aRunningTurn } from '../scripted-connection.fixture.ts'

/**
 * Listens for `recovery-needed` before the crash, since the crash itself sets it off. `recover` is
 * returned uncalled, so that a test can first script the runtime's answer.
 */
async function aLostTurn() {
  const setting = await aRunningTurn()
  const recoveries = setting.heard('recovery-needed')
  setting.runtime.client.crash()
  const recover = (signal?: AbortSignal) => setting.connection.reconcileTask(aResumption(setting.turnId, signal))
  return { ...setting, recoveries, recover }
}

test('a runtime that dies in a turn fails it and asks for a recovery', async () => {
  const { connection, turn, recoveries } = await aLostTurn()
  expect(connection.state).toMatchObject({
    status: 'failed',
    error: '连接暂时中断，消息和执行记录已保留。',
    modelReady: false,
  })
  expect(recoveries).toEqual([turn])
})

// The last column tells whether the error left by the crash stays. `ready` clears it but leaves
// the status `failed`; the three outcomes after it change neither.
test.each([
  ['running', 'running', false],
  ['completed', 'completed', false],
  ['stopped', 'interrupted', false],
  ['ready', 'failed', false],
  ['blocked', 'failed', true],
  ['superseded', 'failed', true],
  ['unavailable', 'failed', true],
])('a turn that the runtime finds %s shows as %s', async (state, status, keepsError) => {
  const { connection, runtime, recover } = await aLostTurn()
  runtime.next('turn/recover', () => ({ state }))
  expect(await recover()).toEqual({ state })
  expect(connection.state.status).toBe(status)
  expect(connection.state.error !== undefined).toBe(keepsError)
  // The recovery reads the history again, and the merge must neither double nor lose the item
  // shown.
  expect(connection.state.items.length).toBe(1)
  expect(runtime.client.connected).toBe(true)
})

test.each(['completed', 'blocked'])('a turn that had ended keeps its end when a resumption answers %s', async state => {
  const { connection, runtime, threadId, turnId, recover } = await aLostTurn()
  // The runtime ends the turn while the connection is down, so the connection can learn of the end
  // only through the recovery.
  runtime.endTurn(threadId, { status: state === 'completed' ? state : 'interrupted' })
  runtime.next('turn/recover', () => ({ state }))
  await recover()
  expect(connection.state.turnTimings?.[turnId]).toMatchObject({ completedAt: expect.any(Number) })
  expect(connection.state.turnTimings?.[turnId]?.status).not.toBe('inProgress')
})

test('a turn that had failed speaks again once it is recovered', async () => {
  // No crash here: the client stays and only the turn has failed. The later delta shows up only
  // because the recovery has reopened the turn.
  const { connection, runtime, turn, threadId, turnId } = await aRunningTurn()
  runtime.endTurn(threadId, { status: 'failed' })
  runtime.next('turn/recover', () => ({ state: 'running' }))
  await connection.reconcileTask(aResumption(turnId))
  runtime.notify('item/agentMessage/delta', { ...turn, itemId: 'a', delta: '继续' })
  expect(connection.state).toMatchObject({ status: 'running', items: [{}, { text: '继续' }] })
})

test('a recovered turn that ends before the recovery is answered stays ended', async () => {
  const { connection, runtime, turn, threadId, recover } = await aLostTurn()
  // The turn ends inside the handler, before the answer is returned. By the time `running` is read
  // it is out of date and must not revive the turn.
  runtime.next('turn/recover', () => {
    runtime.notify('item/completed', {
      ...turn,
      item: aRuntimeItem('agentMessage', { text: '完成', phase: 'final_answer' }),
    })
    runtime.endTurn(threadId)
    return { state: 'running' }
  })
  await recover()
  expect(connection.state).toMatchObject({ status: 'completed', turnId: null, error: undefined })
})

test('a recovery that is called off changes nothing', async () => {
  const { connection, runtime, recover } = await aLostTurn()
  const controller = new AbortController()
  // Aborts while the request is being answered, so the fence has to refuse an answer that did
  // arrive.
  runtime.next('turn/recover', () => {
    controller.abort()
    return { state: 'running' }
  })
  await expect(recover(controller.signal)).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(connection.state.status).toBe('failed')
})

test('a runtime that knows no recovery says so', async () => {
  const { runtime, recover } = await aLostTurn()
  runtime.refuseNext('turn/recover', 'Invalid request: unknown variant `turn/recover`')
  await expect(recover()).rejects.toMatchObject({ unsupportedRecoveryProtocol: true })
})

test('a message whose answer was lost is found in the history, whatever its receipt says', async () => {
  const { connection, runtime } = await aConnection()
  runtime.loseNextAnswer('turn/start')
  await expect(connection.start(aMessage({ clientUserMessageId: 'm' }))).rejects.toMatchObject({
    code: 'RUNTIME_TIMEOUT',
  })
  // The receipt says `pending` for both messages. `m` still counts as accepted because the history
  // holds it, while `another` is not there and gets the receipt's word.
  runtime.handlers['turn/receipt'] = () => ({ state: 'pending' })
  expect(await connection.checkMessageReceipt('m')).toEqual({ state: 'accepted' })
  expect(await connection.checkMessageReceipt('another')).toEqual({ state: 'pending' })
})
