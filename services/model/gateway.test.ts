/*
 * Tests the model gateway over its HTTP interface, with a scripted model and faults injected into
 * the connection. A test queues the model's steps, sends a request through the shared client, and
 * then checks the stream, the receipts or the recorded effects. Since the client reuses one key by
 * default, a test that needs a second independent request has to pass another key.
 */
import { describe, expect, test } from 'vitest'
import { describeQuotaError, gatewayFailureCodes, gatewayFailureFromEvent } from '../../common/turn-failures/index.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { faults, steps } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'
import { startServer } from '../server.ts'
import { readSettings } from '../settings.ts'
import { Clock } from '../store/clock.ts'
import { hourMs } from '../store/durations.ts'
import { aGatewayClient, idOf, message, readStream, responses } from './gateway.fixture.ts'

const { call, fail, reportUsage, say, silence, stopLate, think, truncate } = steps

/**
 * `fromOneTo(3)` is [1, 2, 3], the numbers of a stream of three events without gap or repeat.
 */
const fromOneTo = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

test('an answer is a numbered stream of reasoning, text and calls in the form in which each tool was declared', async () => {
  const { services, ask } = await aGatewayClient()
  const tools = [
    { type: 'custom', name: 'apply_patch' },
    { type: 'namespace', name: 'vrd', tools: [{ type: 'function', name: 'search', parameters: {} }] },
  ]
  services.model.next([
    think('想一想'),
    say('🧬 好的，我来看看。'),
    call('apply_patch', { patch: '+x' }),
    call('vrd.search', { q: 1 }),
  ])
  const { numbers, events, text, last } = await readStream(ask({ tools }))

  expect(numbers).toEqual(fromOneTo(events.length))
  expect(text).toBe('🧬 好的，我来看看。')
  expect(last.response.output).toMatchObject([
    { type: 'reasoning', summary: [{ text: '想一想' }] },
    { type: 'message', content: [{ text }] },
    { type: 'custom_tool_call', name: 'apply_patch', input: '+x' },
    { type: 'function_call', namespace: 'vrd', name: 'search', arguments: '{"q":1}' },
  ])
  // The items finished along the way must be the same, and in the same order, as the list in the
  // last event.
  const done = events.filter(({ type }) => type === 'response.output_item.done')
  expect(done.map(({ item }) => item)).toEqual(last.response.output)
})

describe('a stream that breaks', () => {
  test('can be resumed after any event, and the model is asked once', async () => {
    const { services, ask, resume } = await aGatewayClient()
    services.model.next([say('一二三四五六七八九十'.repeat(3))])
    // Every connection breaks after one event, so each round brings exactly one. That makes
    // `parts.length` the number of the last event received, which is what `after` has to be.
    services.faults.always(/responses|events/, faults.cutAfter(1))
    let part = await readStream(ask())
    const parts = [part]
    while (part.last.type !== 'response.completed') {
      part = await readStream(resume(part.id, parts.length))
      parts.push(part)
    }
    expect(parts.every(({ isBroken }) => isBroken)).toBe(true)
    expect(parts.flatMap(({ numbers }) => numbers)).toEqual(fromOneTo(parts.length))
    expect(parts.map(({ text }) => text).join('')).toBe('一二三四五六七八九十'.repeat(3))
    // Resuming only reads what was logged, so it must not lead to another accepted request.
    expect(services.effects('model-request.accepted')).toHaveLength(1)
  })

  test('before its first answer is found again by its key, which no other request may use', async () => {
    const { services, ask, resume, lookUp } = await aGatewayClient()
    const released = deferred<void>()
    // Holds the model back until the test releases it, so the request is still running when it is
    // looked up.
    services.model.next([silence(released.promise), say('还在')])
    // Only the answer is lost. The request itself was accepted, which is why sending it again
    // below gives 409 with its id.
    services.faults.next(responses, faults.loseAnswer())
    await expect(ask()).rejects.toThrow()

    const { status, body } = await answerOf(ask())
    expect(status).toBe(409)
    expect(body.detail.code).toBe('MODEL_REQUEST_ALREADY_ACCEPTED')
    const { request_id } = body.detail
    expect((await answerOf(lookUp('a'))).body).toEqual({ request_id, status: 'running', stop_confirmed: false })
    // The key is the same but the body differs, so the fingerprint doesn't match and the refusal
    // is another one than for a true repeat.
    expect(await outcomeOf(ask({ instructions: 'other' }))).toBe('409 IDEMPOTENCY_KEY_REUSED')
    // Opened before the release, so the text has to reach a reader that was already waiting.
    const resumed = await resume(request_id, 0)
    released.resolve()
    expect((await readStream(resumed)).text).toBe('还在')
  })

  test('with the services keeps what was sent, and ends as failed', async () => {
    const { services, ask, resume } = await aGatewayClient()
    services.model.next([say('一半'), silence()])
    services.faults.next(responses, faults.cutAfter(4))
    const { id } = await readStream(ask())
    await services.stop()
    await services.resume()
    // Reading from 0 after the restart brings the text logged before it, followed by the failure
    // written for the interrupted request.
    const { text, last } = await readStream(resume(id, 0))
    expect(text).toBe('一半')
    expect(last.response.error).toMatchObject({ code: 'MODEL_STREAM_FAILED', request_id: id })
  })

  test('is cancelled if it was not asked to be resumable', async () => {
    const { services } = await aGatewayClient()
    services.model.next([silence()])
    const body = { model: 'vrd-default', input: [message('user', '你好')], stream: true }
    // Sent without the client's `ask`, which would add the recovery header and the key.
    const response = await services.request(responses, {
      token: services.tokenFor(),
      body,
      headers: { accept: 'text/event-stream' },
    })
    expect(response.headers.has('x-vrd-stream-recovery')).toBe(false)
    await response.body?.cancel()
    // Polled, because the services notice the closed connection some time after the client has
    // closed it.
    await expect.poll(() => services.effects('model-request.cancelled')).toHaveLength(1)
  })
})

test('a second server that finds its port taken leaves the running requests of the first alone', async () => {
  const { services, ask, lookUp } = await aGatewayClient()
  services.model.next([silence()])
  await ask()
  // The second server gets the port and the data folder of the first. If it ended unfinished
  // requests before it had the port, the request that is still running would be marked as failed.
  const settings = readSettings(['--port', new URL(services.origin).port, '--data', services.dataFolder], {})
  const watcher = { failed() {}, textMessage() {} }
  await expect(
    startServer({ ...settings, samples: [], clock: new Clock(), model: services.model, watcher }),
  ).rejects.toThrow('EADDRINUSE')
  expect((await answerOf(lookUp('a'))).body.status).toBe('running')
})

describe('a cancel', () => {
  test('ends the stream, and may be repeated', async () => {
    const { services, ask, cancel } = await aGatewayClient()
    services.model.next([silence(hourMs), say('太迟了')])
    const response = await ask()
    const receipt = { request_id: idOf(response), status: 'cancelled', stop_confirmed: true }
    expect((await answerOf(cancel(idOf(response)))).body).toEqual(receipt)
    // By now the run is over and there is nothing to abort, so the repeat only reads the same
    // receipt from the log. The single effect checked below shows that it wasn't cancelled twice.
    expect((await answerOf(cancel(idOf(response)))).body).toEqual(receipt)
    expect(await readStream(response)).toMatchObject({ text: '', last: { type: 'response.incomplete' } })
    expect(services.effects('model-request.cancelled')).toHaveLength(1)
  })

  test('is not confirmed before the model has stopped', async () => {
    const { services, ask, cancel } = await aGatewayClient()
    const stopped = deferred<void>()
    // This model goes on after the abort until the promise resolves. The first cancel therefore
    // runs out of its waiting time and has to report the request as running.
    services.model.next([stopLate(stopped.promise)])
    const id = idOf(await ask())
    expect((await answerOf(cancel(id))).body).toMatchObject({ status: 'running', stop_confirmed: false })
    stopped.resolve()
    expect((await answerOf(cancel(id))).body).toMatchObject({ status: 'cancelled', stop_confirmed: true })
  })
})

test("another account can't read, find or cancel a request", async () => {
  const { services, ask, resume, lookUp, cancel } = await aGatewayClient()
  services.model.next([silence()])
  const id = idOf(await ask())
  const stranger = services.tokenFor(services.addAccount())
  // A request of another account gets the same 404 as one that doesn't exist.
  for (const attempt of [resume(id, 0, stranger), lookUp('a', stranger), cancel(id, stranger)]) {
    expect(await outcomeOf(attempt)).toBe('404 MODEL_REQUEST_NOT_FOUND')
  }
  // The stranger's cancel must not have stopped the run either.
  expect((await answerOf(lookUp('a'))).body.status).toBe('running')
})

test('every failure code reaches the application in the form that it reads', async () => {
  const { services, ask } = await aGatewayClient()
  // The index in hexadecimal gives each code its own one-character key: 3 becomes `3` and 10
  // becomes `a`. This works for up to 16 codes, since 16 would become `10`.
  for (const [index, code] of gatewayFailureCodes.entries()) {
    // `pending` differs from the default `not_charged`, so the check below shows that details
    // given with a failure reach the application. The retry action isn't given and keeps its
    // default.
    services.model.next([say('开头'), fail(code, { charge_state: 'pending' })])
    const { id, last } = await readStream(ask({}, { key: index.toString(16) }))
    expect(gatewayFailureFromEvent(last, id)).toMatchObject({
      code,
      requestId: id,
      httpRequestId: expect.stringMatching(/^req_/),
      stage: code.startsWith('IMAGE') ? 'image_prepare' : code.startsWith('MODEL') ? 'provider' : 'capture',
      retryAction: 'new_turn',
      chargeState: 'pending',
    })
  }
})

test('an answer can be cut short, or sent twice', async () => {
  const { services, ask } = await aGatewayClient()
  // The answer ends at the first step, so the text queued after it must not appear.
  services.model.next([truncate(), say('不会说出')])
  services.faults.next(responses, faults.answerTwice())
  expect(await readStream(ask())).toMatchObject({
    numbers: [1, 1, 2, 2],
    last: { response: { status: 'incomplete', incomplete_details: { reason: 'max_output_tokens' } } },
  })
})

// Each row changes one member of a valid body. The last two break the pairing of calls and results
// from either side: a call without a result, and a result without a call.
test.each([
  [{ model: 'other' }, 'no model other'],
  [{ stream: false }, 'body.stream must be true'],
  [{ previous_response_id: 'resp_1' }, 'body.previous_response_id is not known'],
  [{ reasoning: { effort: 'medium' } }, 'body.reasoning.effort must be'],
  [{ input: [{ type: 'function_call', call_id: 'c1', name: 'x', arguments: '{}' }] }, 'has no result for c1'],
  [{ input: [{ type: 'function_call_output', call_id: 'c1', output: '' }] }, 'result for c1 without its call'],
])('the request %j is refused before it is accepted', async (changes, told) => {
  const { services, ask } = await aGatewayClient()
  expect((await answerOf(ask(changes))).body.detail.message).toContain(told)
  // No effect at all means that the request never got as far as being accepted.
  expect(services.effects()).toEqual([])
})

test('tokens are charged until the quota refuses, for five hours; without a membership there is no model', async () => {
  const { services, ask } = await aGatewayClient()
  const read = (path: string) => answerOf(services.request(`GET /api/${path}`, { token: services.tokenFor() }))
  const { limit, used } = (await read('v1/usage/limits')).body.windows['5h']
  // Uses exactly what is left. This request still passes, because the quota is checked before the
  // run and charged at its end; the next one is refused.
  services.model.next([reportUsage(limit - used)])
  await readStream(ask())

  // A new key is needed here, as the known key `a` would be refused with 409 before the quota is
  // looked at.
  const refused = await answerOf(ask({}, { key: 'b' }))
  expect(refused.status).toBe(429)
  expect(refused.headers.has('retry-after')).toBe(false)
  expect(describeQuotaError(JSON.stringify(refused.body))).toMatchObject({
    title: '五小时额度已用完',
    description: expect.stringContaining('预计于'),
  })
  services.advanceClock(5 * hourMs)
  // Key `b` can be used again, because a refused request isn't logged and its key stays unknown.
  expect((await readStream(ask({}, { key: 'b' }))).last.type).toBe('response.completed')

  services.office.quotas.useUp(services.trial.id, 'week')
  expect(await outcomeOf(ask({}, { key: 'c' }))).toBe('429 QUOTA_WEEK_EXCEEDED')
  services.office.memberships.setTier(services.trial.id, null)
  // The week's quota is still used up, but the membership is checked first, so its refusal is the
  // one that shows.
  expect(await outcomeOf(ask({}, { key: 'c' }))).toBe('403 SUBSCRIPTION_REQUIRED')
  expect((await read('model/v1/models')).status).toBe(403)
})
