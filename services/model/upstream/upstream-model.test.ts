/*
 * Runs the gateway in front of a scripted model service and checks both directions: what the
 * service receives, and what our stream makes of its answer. The path of the service's address
 * chooses the form, so `/v1` leads to Chat Completions and a path that ends in `/responses` to the
 * Responses form. Most failures are read from the last event of a stream, because a fault of the
 * service is not meant to show as our own status. The last test needs no gateway and reads
 * settings alone.
 */
import { describe, expect, test } from 'vitest'
import { collectGarbage } from '../../../tests/support/machine/collect-garbage.ts'
import {
  callPiece,
  chunk,
  type EndpointAnswer,
  refusing,
  sending,
  streaming,
} from '../../../tests/support/services/model-endpoint.ts'
import { answerOf } from '../../answers.fixture.ts'
import { idOf, message, readStream } from '../gateway.fixture.ts'
import { aGatewayBefore, settingsFor, upstreamKey } from './upstream.fixture.ts'
import { readUpstreamSettings } from './upstream-settings.ts'

/**
 * One tool of each kind that is translated: a custom one, whose free text must be wrapped in JSON,
 * and a function whose namespace must be joined to its name.
 */
const tools = [
  { type: 'custom', name: 'apply_patch' },
  { type: 'namespace', name: 'vrd', tools: [{ type: 'function', name: 'search', parameters: { type: 'object' } }] },
]
/**
 * It has a summary but neither `content` nor `origin`. The Chat form carries it only once a test
 * adds a fitting origin, and the Responses form leaves it out.
 */
const reasoning = { type: 'reasoning', summary: [{ type: 'summary_text', text: '先查' }] }

describe('in the Chat Completions form', () => {
  test('the conversation goes out as messages, under the key and name of the settings', async () => {
    const { ask, received } = await aGatewayBefore('/v1/', streaming(chunk({ content: '好' }, 'stop'), '[DONE]'))
    // The developer's text has to join the instructions in one system message. Of the two
    // reasoning items only the one from `real-model` may go out, and it must end up in the same
    // assistant message as the text and both calls.
    const input = [
      message('developer', '规则'),
      message('user', '任务'),
      { ...reasoning, origin: { model: 'real-model', name: 'reasoning_content' } },
      { ...reasoning, origin: { model: 'earlier-model', name: 'reasoning' } },
      message('assistant', '我来查'),
      { type: 'function_call', call_id: 'c1', namespace: 'vrd', name: 'search', arguments: '{}' },
      { type: 'custom_tool_call', call_id: 'c2', name: 'apply_patch', input: '+x' },
      { type: 'function_call_output', call_id: 'c1', output: '找到了' },
      { type: 'custom_tool_call_output', call_id: 'c2', output: '写好了' },
    ]
    await readStream(ask({ instructions: '总则', input, tools, reasoning: { effort: 'max' } }))

    expect(received).toMatchObject([{ url: '/v1/chat/completions', authorization: `Bearer ${upstreamKey}` }])
    // `toEqual` also fails on a field too many, so this shows that neither the effort nor the
    // earlier model's `reasoning` is sent.
    expect(received[0]?.body).toEqual({
      model: 'real-model',
      stream: true,
      stream_options: { include_usage: true },
      tools: ['apply_patch', 'vrd__search'].map(name => ({
        type: 'function',
        function: expect.objectContaining({ name }),
      })),
      messages: [
        { role: 'system', content: '总则\n\n规则' },
        { role: 'user', content: '任务' },
        {
          role: 'assistant',
          content: '我来查',
          reasoning_content: '先查',
          tool_calls: [
            { id: 'c1', type: 'function', function: { name: 'vrd__search', arguments: '{}' } },
            { id: 'c2', type: 'function', function: { name: 'apply_patch', arguments: '{"input":"+x"}' } },
          ],
        },
        { role: 'tool', tool_call_id: 'c1', content: '找到了' },
        { role: 'tool', tool_call_id: 'c2', content: '写好了' },
      ],
    })
  })

  test('pieces of reasoning, text and interleaved calls come back as whole items, and cost no quota', async () => {
    // The third piece for `c1` comes after `c2` has begun and has no id, so only its number 0
    // leads back to the first call: `{"q":` and `1}` make `{"q":1}`. The usage comes in a chunk
    // without choices after the finish, and must still be counted: 7 + 3 = 10.
    const answer = streaming(
      chunk({ reasoning_content: '想', content: null }),
      chunk({ content: '你' }),
      chunk({ content: '好🧬' }),
      callPiece(0, { name: 'vrd__search', arguments: '{"q":' }, 'c1'),
      callPiece(1, { name: 'apply_patch', arguments: '{"input":"+x"}' }, 'c2'),
      // Some services repeat the name.
      callPiece(0, { name: 'vrd__search', arguments: '1}' }),
      chunk({}, 'tool_calls'),
      { choices: [], usage: { prompt_tokens: 7, completion_tokens: 3 } },
      '[DONE]',
    )
    const { services, ask } = await aGatewayBefore('/v1', answer)
    // The quota is spent before the request. It completes all the same, because `UpstreamModel` is
    // not metered.
    services.office.quotas.useUp(services.trial.id, '5h')
    expect((await readStream(ask({ tools }))).last.response).toMatchObject({
      status: 'completed',
      usage: { total_tokens: 10 },
      output: [
        { type: 'reasoning', summary: [{ text: '想' }] },
        { type: 'message', content: [{ text: '你好🧬' }] },
        { type: 'function_call', call_id: 'c1', namespace: 'vrd', name: 'search', arguments: '{"q":1}' },
        { type: 'custom_tool_call', call_id: 'c2', name: 'apply_patch', input: '+x' },
      ],
    })
  })

  test.each([
    ['all have one number', [0, 0]],
    ['none has a number', [undefined, undefined]],
  ])('two calls stay apart although %s', async (_case, [first, second]) => {
    // The second piece has a name and another id than `c1`, which begins a new call even under the
    // same number. The third has no name, so it joins the latest call with its number; that call
    // keeps the id `c2` although the piece says `c3`.
    const answer = streaming(
      callPiece(first, { name: 'vrd__search', arguments: '{"q":1}' }, 'c1'),
      callPiece(second, { name: 'vrd__search', arguments: '{"q":' }, 'c2'),
      // Some services draw a new id for every piece.
      callPiece(second, { arguments: '2}' }, first === undefined ? 'c2' : 'c3'),
      chunk({}, 'tool_calls'),
    )
    const { ask } = await aGatewayBefore('/v1', answer)
    expect((await readStream(ask({ tools }))).last.response.output).toMatchObject([
      { call_id: 'c1', arguments: '{"q":1}' },
      { call_id: 'c2', arguments: '{"q":2}' },
    ])
  })

  test.each([
    ['length', 'max_output_tokens'],
    ['insufficient_system_resource', 'insufficient_system_resource'],
    ['model_length', 'model_length'],
    ['error', 'error'],
  ])('an answer that ends with %s is incomplete, and its call is not handed on', async (finish, reason) => {
    // The arguments stop inside a key, and a call like this must not be run. Only `length` is
    // translated; any other unknown finish is passed on as the reason in its own words.
    const answer = streaming(callPiece(0, { name: 'vrd__search', arguments: '{"q' }, 'c1'), chunk({}, finish))
    const { ask } = await aGatewayBefore('/v1', answer)
    expect((await readStream(ask({ tools }))).last.response).toMatchObject({
      status: 'incomplete',
      incomplete_details: { reason },
      output: [],
    })
  })
})

test('in the Responses form events pass unchanged, and can be read again', async () => {
  // `other` is no field the gateway knows, and has to survive the check of the event's type.
  const events = [{ type: 'response.output_text.delta', delta: '好', other: 1 }, { type: 'response.completed' }]
  const { ask, resume, received } = await aGatewayBefore('/v1/responses', streaming(...events))
  const input = [message('user', '任务'), { ...reasoning, content: [{ type: 'reasoning_text', text: '想' }] }]
  // The bare `reasoning` is added only here and is missing from the body expected below, while the
  // item with `content` stays. The effort must not arrive either.
  const first = await readStream(ask({ input: [...input, reasoning], tools, reasoning: { effort: 'max' } }))

  expect(first.events).toEqual(events)
  // Resuming after the first event gives the rest alone.
  expect((await readStream(resume(first.id, 1))).events).toEqual(events.slice(1))
  expect(received).toEqual([
    {
      url: '/v1/responses',
      authorization: `Bearer ${upstreamKey}`,
      body: { model: 'real-model', input, tools, stream: true },
    },
  ])
})

// Each row gives a name, the path, the service's answer and a pattern for our code and message.
// Some rows guard an order or a limit of the checks: status 429 wins over words about the context,
// and `context deadline exceeded` must not pass for a full context. The last error line in plain
// words has no blank line after it and isn't JSON, yet must still be told.
test.each<[string, string, EndpointAnswer, string]>([
  ['a refused key', '/v1', refusing(401, `Bad key ${upstreamKey}`), 'MODEL_UPSTREAM_REJECTED .*401: Bad key …$'],
  ['too many requests', '/v1', refusing(429), 'MODEL_UPSTREAM_RATE_LIMITED'],
  ['an outage', '/v1', refusing(503), 'MODEL_FAILED .*503'],
  ['a redirect', '/v1', refusing(307), 'MODEL_FAILED .*answered 307'],
  ['a web page', '/v1', refusing(200, '<html>'), 'MODEL_FAILED .*without an event stream'],
  ['a reset', '/v1', response => response.destroy(), "MODEL_FAILED .*can't be reached"],
  ['an early end', '/v1', streaming(chunk({ content: '半' }), '[DONE]'), 'MODEL_STREAM_FAILED'],
  ['a broken event', '/v1', streaming('{"choi'), 'MODEL_STREAM_FAILED'],
  ['an error in a chunk', '/v1', streaming({ error: { message: 'overloaded' } }), 'MODEL_FAILED .*overloaded'],
  ['an error line', '/v1', sending('error: {"message":"no slot"}\n\n'), 'MODEL_FAILED .*no slot'],
  ['a last error line in plain words', '/v1', sending('error: out of memory\n'), 'MODEL_FAILED .*out of memory'],
  ['a full context, by code', '/v1', refusing(400, '{"code":"context_length_exceeded"}'), 'MODEL_CONTEXT_EXCEEDED'],
  ['a full context, in words', '/v1', refusing(400, 'The maximum context length is 8'), 'MODEL_CONTEXT_EXCEEDED'],
  ['a full context, in a stream', '/v1', sending('error: exceeds the context size\n\n'), 'MODEL_CONTEXT_EXCEEDED'],
  ['a rate limit that names the context', '/v1', refusing(429, 'at this context length'), 'MODEL_UPSTREAM_RATE'],
  ['a time-out of the service', '/v1', refusing(500, 'context deadline exceeded'), 'MODEL_FAILED'],
  ['an early end of events', '/responses', streaming({ type: 'response.created' }), 'MODEL_STREAM_FAILED'],
  [
    'a failed response',
    '/responses',
    streaming({ type: 'response.failed', response: { error: 'no' } }),
    'MODEL_FAILED .*"no"',
  ],
])('%s ends our stream as a failure of the gateway', async (_name, path, answer, told) => {
  const { ask, received } = await aGatewayBefore(path, answer)
  const { error } = (await readStream(ask())).last.response
  // The pattern is tied to the start only, so a row may give just the beginning of a code. The
  // refused key ends its own pattern with `$`, to show that `…` stands where the key was quoted.
  expect(`${error.code} ${error.message}`).toMatch(new RegExp(`^${told}`))
  // One request means that nothing was tried again and that the redirect was not followed.
  expect(received).toHaveLength(1)
})

test('a cancel closes the connection to the service', async () => {
  let isClosed = false
  const { ask, cancel, received } = await aGatewayBefore('/v1', response => {
    // The headers go out at once and a body never follows, so the gateway is left waiting in the
    // middle of a stream.
    response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
    response.once('close', () => (isClosed = true))
  })
  const id = idOf(await ask())
  // The cancel has to meet an open connection, so the request must have arrived first.
  await expect.poll(() => received).toHaveLength(1)
  // A signal that `fetch` has lost shows only after a garbage collection, so one is forced before
  // the cancel.
  await collectGarbage()
  await expect.poll(async () => (await answerOf(cancel(id))).body.status).toBe('cancelled')
  // The service may notice the closed connection a little after the cancel is answered.
  await expect.poll(() => isClosed).toBe(true)
})

test('settings that are given by halves are refused, not ignored', () => {
  // Only settings with nothing given mean that there is no service; each half below must name the
  // variable that is missing or unusable.
  expect(readUpstreamSettings({})).toBeUndefined()
  expect(() => readUpstreamSettings({ VIRELO_MODEL_KEY: upstreamKey })).toThrow('VIRELO_MODEL_URL')
  expect(() => readUpstreamSettings({ VIRELO_MODEL_URL: 'https://models.example/v1' })).toThrow('VIRELO_MODEL_NAME')
  expect(() => settingsFor('file:///v1')).toThrow('VIRELO_MODEL_URL')
  // An address that already names the endpoint is kept whole, with its query.
  expect(settingsFor('https://models.example/v1/chat/completions?v=2')?.url.href).toBe(
    'https://models.example/v1/chat/completions?v=2',
  )
})
