/*
 * Runs the queue on a real runtime process with local services, and checks that messages arrive
 * once and in order when the process is killed or the gateway misbehaves. `aRealSession` joins a
 * connection to a queue host: when a turn reaches a final status, the listener schedules the queue
 * again. Tests set up the model's answers and the faults before the write that is to meet them.
 * `expectDelivered` then waits for everything to settle and compares the conversation with the
 * last model request.
 */
import { expect, test, vi } from 'vitest'
import { emptyInteractions, isFinalStatus, isRecovering } from '../../../common/conversation/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { processesNaming } from '../../../tests/support/machine/processes.ts'
import { faults, steps } from '../../../tests/support/services.ts'
import { aWorkplace } from '../../agent/connection/agent-connection.fixture.ts'
import { RuntimeClient, RuntimeTransportError } from '../../agent/index.ts'
import { schedule } from './drain.ts'
import { aHost, outcomeOf } from './queue-host.fixture.ts'

const modelRequests = 'POST /api/model/v1/responses'
const patiently = { timeout: 20_000, interval: 20 }

/** A new session on the built runtime and the local services. */
async function aRealSession() {
  const { services, userData, connect } = await aWorkplace()
  const host = await aHost()
  // Finds the processes by this workplace's `userData`, so it also gets one that a recovery has
  // started since.
  const kill = async () => {
    for (const running of await processesNaming(userData)) running.kill()
  }
  let dropAt: { method: string; isServed: boolean } | undefined

  class DroppingClient extends RuntimeClient {
    override request: RuntimeClient['request'] = async (method, ...rest) => {
      const drop = dropAt?.method === method ? dropAt : undefined
      if (!drop) return super.request(method, ...rest)
      // Cleared before anything is awaited, so the drop happens once and the recovery's own
      // requests get through.
      dropAt = undefined
      // When served, the runtime has handled the request and just the answer is lost; otherwise
      // the request never reaches it.
      if (drop.isServed) await super.request(method, ...rest)
      await kill()
      // The error is the same in both cases, so the sender can't tell from it whether the message
      // arrived.
      throw new RuntimeTransportError('RUNTIME_DISCONNECTED', 'Killed', { method, stage: 'written' })
    }
  }

  const connection = await connect({
    preserveAttachments: true,
    createClient: launch => new DroppingClient(launch, '1'),
  })
  connection.state.interactions = emptyInteractions()
  let lastStatus = connection.state.status
  connection.events.on('change', async () => {
    const { status, recovery } = connection.state
    // During a recovery `lastStatus` is left as it was, so a final status reached meanwhile still
    // counts as new at the first change afterwards.
    if (status === lastStatus || isRecovering(recovery)) return
    lastStatus = status
    if (isFinalStatus(status)) await schedule(host, host.sessionId)
  })
  host.connectReal = async () => connection
  await host.open('draft:1')
  // biome-ignore lint/correctness/useYield: it calls no tool
  services.model.script = function* () {
    return [steps.say('好')]
  }

  /** Each message stands once and in order, in the conversation and in what the model saw last. */
  async function expectDelivered(...texts: string[]): Promise<void> {
    const { state } = connection
    // Polled as one value, because `completed` alone also holds for a moment between two queued
    // messages.
    const progress = () => [host.items, host.composer.paused, state.status, isRecovering(state.recovery)]
    await expect.poll(progress, patiently).toEqual([[], null, 'completed', false])
    expect(state.items.filter(({ type }) => type === 'userMessage').map(({ text }) => text)).toEqual(texts)
    // The last request carries the conversation so far, so a message that was lost, doubled or out
    // of order would show in the matches.
    expect(
      services
        .requests(modelRequests)
        .at(-1)
        ?.body.toString()
        .match(/message-\d/g),
    ).toEqual(texts)
  }

  const drop = (method: string, isServed: boolean) => (dropAt = { method, isServed })
  const charges = () => services.effects('model-request.accepted').length
  return { host, connection, services, kill, drop, charges, expectDelivered }
}

test('queued messages follow one another, and one sent by hand steers the turn', async () => {
  const { host, services, expectDelivered } = await aRealSession()
  const thinking = deferred()
  // The silence keeps the first turn open until the test has sent a message by hand.
  services.model.next([steps.silence(thinking.promise), steps.say('好')])
  await host.write('message-1', 'message-3', 'message-2', 'message-4')
  // message-1 has left the queue by now, so index 1 is message-2. It joins the running turn ahead
  // of message-3, which is why the expected order differs from the written one.
  await host.act({ type: 'dispatch', id: host.composer.items[1]?.id ?? '' })
  thinking.resolve()
  await expectDelivered('message-1', 'message-2', 'message-3', 'message-4')
  expect(host.data.locals).toMatchObject([{ id: host.sessionId, name: 'message-1' }])
})

test.each([
  ['thread/start', true],
  ['turn/start', false],
  ['turn/start', true],
] as const)(
  'the runtime is killed at %s (served: %s): the recovery gets the message there once',
  async (method, isServed) => {
    const { host, drop, expectDelivered } = await aRealSession()
    drop(method, isServed)
    // The write itself fails, although the recovery delivers the message afterwards.
    expect(await outcomeOf(host.write('message-1'))).toContain('RUNTIME_DISCONNECTED')
    await expectDelivered('message-1')
  },
)

test('the runtime is killed in a turn: it goes on by itself, and so does the queue', async () => {
  const { host, connection, services, kill, expectDelivered } = await aRealSession()
  services.model.next([steps.say('一半'), steps.silence()])
  await host.write('message-1', 'message-2')
  // Waits for the first half of the answer, so that the kill falls inside the turn and not before
  // it.
  await expect.poll(() => connection.state.items.at(-1)?.text, patiently).toBe('一半')
  await kill()
  await expectDelivered('message-1', 'message-2')
})

test.each([
  ['is cut', faults.cutAfter(3)],
  ['loses its answer', faults.loseAnswer()],
  ['answers twice', faults.answerTwice()],
  ['is slow', faults.delay(300)],
])('the gateway %s: each message is answered and charged once', async (_, fault) => {
  const { host, connection, services, charges, expectDelivered } = await aRealSession()
  services.faults.next(modelRequests, fault)
  await host.write('message-1', 'message-2')
  await expectDelivered('message-1', 'message-2')
  expect(connection.state.items.filter(({ type }) => type === 'agentMessage').map(({ text }) => text)).toEqual([
    '好',
    '好',
  ])
  // One charge for each of the two messages, whatever became of the first answer.
  expect(charges()).toBe(2)
})

test('a silent gateway is waited for and shown as that, and is not asked again', async () => {
  const { host, connection, services, charges, expectDelivered } = await aRealSession()
  const thinking = deferred()
  services.model.next([steps.say('一'), steps.silence(thinking.promise)])
  await host.write('message-1')
  await expect.poll(() => connection.state.items.at(-1)?.text, patiently).toBe('一')

  // Bound before the spy is set, as the mock would otherwise call itself.
  const elapsed = performance.now.bind(performance)
  // Adds 20 seconds to the real clock, and later 120, so the test sees both stages of waiting
  // without sitting through them.
  const now = vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + 20_000)
  await expect.poll(() => connection.state.modelActivity, patiently).toBe('waiting')
  now.mockImplementation(() => elapsed() + 120_000)
  await expect.poll(() => connection.state.modelActivity, patiently).toBe('long_running')
  now.mockRestore()
  thinking.resolve()
  await expectDelivered('message-1')
  expect(connection.state.modelActivity).toBeUndefined()
  expect(connection.state.recovery).toBeUndefined()
  // A second request during the silence would have made this 2.
  expect(charges()).toBe(1)
})
