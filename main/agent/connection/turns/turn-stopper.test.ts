/*
 * Stops a connection at awkward moments and checks that it comes to rest: no running turn, no
 * stale error and no message sent after the stop. Held answers place the stop at an exact point of
 * a start or a steer, and refused or crashing requests stand for a runtime that does not
 * cooperate. When the end of background commands cannot be confirmed, the tests follow that doubt
 * through stop, model choice and the next turn.
 */
import { expect, test, vi } from 'vitest'
import { threadNotFoundText } from '../../../../common/runtime/index.ts'
import { anExchange } from '../../../../tests/support/scripted-runtime/index.ts'
import { RuntimeTransportError } from '../../runtime-errors.ts'
import { aCommandApproval, aConnection, aMessage, aRunningTurn } from '../scripted-connection.fixture.ts'

test('two stops at once interrupt once, and leave no runtime, approval or error', async () => {
  const { connection, runtime, turn, heard } = await aRunningTurn()
  const recoveries = heard('recovery-needed')
  // Left open on purpose, so that the stop has an approval to clear away.
  void runtime.ask('item/commandExecution/requestApproval', aCommandApproval(turn))
  // The second call comes while the first is under way, and joins it without a second interrupt.
  await Promise.all([connection.stop(true), connection.stop()])
  expect(runtime.requests('turn/interrupt')).toEqual([turn])
  expect(connection.state).toMatchObject({ status: 'interrupted', turnId: null, approvals: [], error: undefined })
  expect(runtime.client.connected).toBe(false)
  // The runtime went away because of the stop, so no recovery may be asked for.
  expect(recoveries).toEqual([])
})

// The second column says whether the thread existed before. Reading and resuming happen only for
// such a thread, while the first two methods are met with a new one.
test.each([
  ['initialize', false],
  ['thread/start', false],
  ['thread/read', true],
  ['thread/resume', true],
] as const)('a stop during %s cancels the start', async (method, isContinued) => {
  const { connection, runtime, folder } = await aConnection()
  if (isContinued) await connection.openKnownThread(runtime.addThread({ cwd: folder, turns: [anExchange('a')] }).id)
  const answer = runtime.holdNextAnswer(method)
  // The error is caught as a value at once, so the rejection is not left unhandled while the stop
  // runs.
  const starting = connection.start(aMessage()).catch(error => error)
  await answer.arrived
  await connection.stop(true)
  // Released only after the stop has finished. The late answer must not carry the start any
  // further.
  answer.release()
  expect(await starting).toMatchObject({ code: 'CANCELLED' })
  expect(connection.active).toBe(false)
  expect(connection.state.error).toBeUndefined()
  expect(runtime.client.connected).toBe(false)
  // The point of the test: the message itself never left.
  expect(runtime.requests('turn/start')).toEqual([])
})

test('a start whose runtime is ready only during the stop does not stay starting', async () => {
  const { connection, runtime } = await aRunningTurn()
  await connection.stop()
  // Two answers are held. The start waits for its runtime and the stop for its cleaning, so the
  // runtime becomes ready in the middle of the stop.
  const readiness = runtime.holdNextAnswer('initialize')
  const cleaning = runtime.holdNextAnswer('thread/backgroundTerminals/clean')
  const starting = connection.start(aMessage()).catch(error => error)
  await readiness.arrived
  const stopping = connection.stop()
  await cleaning.arrived
  readiness.release()
  // The start must give up while the stop is still waiting, since that stop found no turn to
  // interrupt.
  expect(await starting).toMatchObject({ code: 'CANCELLED' })
  cleaning.release()
  expect(await stopping).toMatchObject({ status: 'interrupted' })
})

test.each(['start', 'steer'] as const)('a stop while a message to %s is being stored keeps it back', async use => {
  const { connection, runtime, threadId } = await aRunningTurn()
  // A new start needs the first turn to be over, whereas a steer needs it to be running.
  if (use === 'start') runtime.endTurn(threadId)
  const cleaning = runtime.holdNextAnswer('thread/backgroundTerminals/clean')
  // The hook begins a stop and returns only once that stop has reached its cleaning. The dispatch
  // then goes on with the stop under way.
  const onMessageDispatch = () => {
    void connection.stop()
    return cleaning.arrived
  }
  const sending = connection[use](aMessage({ clientUserMessageId: 'second' }), { onMessageDispatch })
  const outcome = await sending.catch(error => error)
  cleaning.release()
  expect(outcome).toMatchObject({ code: 'CANCELLED' })
  // The one request is the start that aRunningTurn made. The second message added none.
  expect([...runtime.requests('turn/start'), ...runtime.requests('turn/steer')]).toHaveLength(1)
})

test('a runtime that refuses the interrupt is ended all the same', async () => {
  const { connection, runtime } = await aRunningTurn()
  // The refusal affects the interrupt alone. The stop goes on to end the runtime.
  runtime.refuseNext('turn/interrupt', 'no')
  expect(await connection.stop(true)).toMatchObject({ status: 'interrupted' })
  expect(runtime.client.connected).toBe(false)
})

test('a turn whose runtime dies while it is being stopped is stopped, not recovered', async () => {
  const { connection, runtime, heard } = await aRunningTurn()
  const recoveries = heard('recovery-needed')
  runtime.handlers['turn/interrupt'] = () => {
    // The crash comes inside the interrupt request, when the connection already knows that it is
    // stopping.
    runtime.client.crash()
    return {}
  }
  expect(await connection.stop(true)).toMatchObject({ status: 'interrupted', turnId: null, error: undefined })
  expect(recoveries).toEqual([])
})

test('neither a browser nor a runtime that resists leaves the turn running, or stopping for good', async () => {
  // The close fails only the first time, and so does the runtime's stop below. The later start
  // therefore meets neither failure.
  const close = vi.fn().mockRejectedValueOnce(new Error('EBUSY'))
  const browser = { config: 'browser=true', valid: () => true, close }
  const { connection, runtime } = await aRunningTurn({ playwrightFactory: async () => browser as never })
  const stuck = new RuntimeTransportError('RUNTIME_STOP_TIMEOUT', '')
  vi.spyOn(runtime.client, 'stop').mockRejectedValueOnce(stuck)
  // The caller gets the runtime's own error, yet the state has already settled on interrupted.
  await expect(connection.stop()).rejects.toBe(stuck)
  expect(connection.state).toMatchObject({ status: 'interrupted', turnId: null })
  expect(runtime.requests('turn/interrupt').length).toBe(1)
  expect(connection.stopUnconfirmed).toBe(true)
  // A stop in doubt does not forbid a new turn.
  expect(await connection.start(aMessage())).toMatchObject({ status: 'running' })
})

test('a terminal that never ends leaves the stop unconfirmed, and the model as it is', async () => {
  const { connection, runtime } = await aRunningTurn()
  // The same terminal is listed every time, as if terminating had no effect.
  runtime.handlers['thread/backgroundTerminals/list'] = () => ({ data: [{ processId: '7' }], nextCursor: null })
  await expect(connection.stop(true)).rejects.toMatchObject({ code: 'TASK_STOP_UNCONFIRMED' })
  // One terminal in each of the 20 rounds, after which the cleaning gives up.
  expect(runtime.requests('thread/backgroundTerminals/terminate')).toHaveLength(20)
  expect(connection.state.error).toBe('后台终端停止未确认，请稍后重试停止。')
  // While commands may still be running, the model cannot be changed.
  await expect(connection.selectModel('other')).rejects.toMatchObject({ code: 'MODEL_SWITCH_BUSY' })

  // A later stop clears the error, though the scripted list would still name terminal 7.
  expect((await connection.stop(true)).error).toBeUndefined()
})

test('once another turn has run, a stop that was in doubt no longer holds the model', async () => {
  const { connection, runtime, threadId } = await aRunningTurn()
  runtime.refuseNext('thread/backgroundTerminals/clean', 'no')
  await expect(connection.stop(true)).rejects.toMatchObject({ code: 'TASK_STOP_UNCONFIRMED' })
  await connection.start(aMessage())
  // The new turn has run to its end, and with it the doubt about the earlier stop is gone.
  runtime.endTurn(threadId)
  expect(await connection.selectModel('other')).toMatchObject({ status: 'completed', model: 'other' })
})

// The last column says whether the stop stays in doubt. In the third row the first page gives the
// cursor 'again' and so does the second, and the repeated cursor ends the search without proof.
test.each([
  ['is not among the loaded ones', () => ({ data: ['another'], nextCursor: null }), false],
  ['is among them', (threadId: string) => ({ data: [threadId], nextCursor: null }), true],
  ['may be on a page that never comes', () => ({ data: ['another'], nextCursor: 'again' }), true],
])('"thread not found" for a thread that %s', async (_, page, isInDoubt) => {
  const { connection, runtime, threadId } = await aRunningTurn()
  runtime.refuseNext('thread/backgroundTerminals/clean', threadNotFoundText + threadId)
  runtime.handlers['thread/loaded/list'] = () => page(threadId)
  // Called without true, the stop resolves even in doubt, so the result is read from
  // stopUnconfirmed.
  await connection.stop()
  expect(connection.stopUnconfirmed).toBe(isInDoubt)
})
