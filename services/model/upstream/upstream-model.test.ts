import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { describe, expect, onTestFinished, test } from 'vitest'
import { answerOf } from '../../answers.fixture.ts'
import { aGatewayClient, idOf, message, readStream } from '../gateway.fixture.ts'
import { UpstreamModel } from './upstream-model.ts'
import { readUpstreamSettings } from './upstream-settings.ts'

const upstreamKey = 'key-of-the-user'

type Answer = (response: ServerResponse) => unknown

const settingsFor = (url: string) =>
  readUpstreamSettings({ VIRELO_MODEL_URL: url, VIRELO_MODEL_KEY: upstreamKey, VIRELO_MODEL_NAME: 'real-model' })

async function aGatewayBefore(path: string, answer: Answer) {
  const received: { url?: string; authorization?: string; body: unknown }[] = []
  const server = createServer(async (request, response) => {
    received.push({ url: request.url, authorization: request.headers.authorization, body: await json(request) })
    await answer(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  const settings = settingsFor(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`)
  return { received, ...(await aGatewayClient(settings && new UpstreamModel(settings))) }
}

/** Seven bytes at a time, so that line ends and characters are cut in two. */
function streaming(...events: unknown[]): Answer {
  const lines = events.map(event => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}`)
  const bytes = Buffer.from([': keep-alive', ...lines, ''].join('\r\n\r\n'))
  return async response => {
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' })
    for (let start = 0; start < bytes.length; start += 7) {
      await nextTurn(response.write(bytes.subarray(start, start + 7)))
    }
    response.end()
  }
}

const chunk = (delta: object, finish_reason: string | null = null) => ({ choices: [{ delta, finish_reason }] })
const callPiece = (index: number, piece: object, id?: string) => chunk({ tool_calls: [{ index, id, function: piece }] })
const refusing =
  (status: number, body = ''): Answer =>
  response =>
    response.writeHead(status, { location: '/v2' }).end(body)

const tools = [
  { type: 'custom', name: 'apply_patch' },
  { type: 'namespace', name: 'vrd', tools: [{ type: 'function', name: 'search', parameters: { type: 'object' } }] },
]
const reasoning = { type: 'reasoning', summary: [{ type: 'summary_text', text: '先查' }] }

describe('in the Chat Completions form', () => {
  test('the conversation goes out as messages, under the key and name of the settings', async () => {
    const { ask, received } = await aGatewayBefore('/v1/', streaming(chunk({ content: '好' }, 'stop'), '[DONE]'))
    const input = [
      message('developer', '规则'),
      message('user', '任务'),
      reasoning,
      message('assistant', '我来查'),
      { type: 'function_call', call_id: 'c1', namespace: 'vrd', name: 'search', arguments: '{}' },
      { type: 'custom_tool_call', call_id: 'c2', name: 'apply_patch', input: '+x' },
      { type: 'function_call_output', call_id: 'c1', output: '找到了' },
      { type: 'custom_tool_call_output', call_id: 'c2', output: '写好了' },
    ]
    await readStream(ask({ instructions: '总则', input, tools, reasoning: { effort: 'max' } }))

    expect(received).toMatchObject([{ url: '/v1/chat/completions', authorization: `Bearer ${upstreamKey}` }])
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
    const answer = streaming(
      chunk({ reasoning_content: '想', content: null }),
      chunk({ content: '你' }),
      chunk({ content: '好🧬' }),
      callPiece(0, { name: 'vrd__search', arguments: '{"q":' }, 'c1'),
      callPiece(1, { name: 'apply_patch', arguments: '{"input":"+x"}' }, 'c2'),
      callPiece(0, { arguments: '1}' }),
      chunk({}, 'tool_calls'),
      { choices: [], usage: { prompt_tokens: 7, completion_tokens: 3 } },
      '[DONE]',
    )
    const { services, ask } = await aGatewayBefore('/v1', answer)
    services.office.memberships.useUp(services.trial.id, '5h')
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

  test('a call that was cut short is not handed on', async () => {
    const answer = streaming(callPiece(0, { name: 'vrd__search', arguments: '{"q' }, 'c1'), chunk({}, 'length'))
    const { ask } = await aGatewayBefore('/v1', answer)
    expect((await readStream(ask({ tools }))).last.response).toMatchObject({ status: 'incomplete', output: [] })
  })
})

test('in the Responses form events pass unchanged, and can be read again', async () => {
  const events = [{ type: 'response.output_text.delta', delta: '好', other: 1 }, { type: 'response.completed' }]
  const { ask, resume, received } = await aGatewayBefore('/v1/responses', streaming(...events))
  const input = [message('user', '任务')]
  const first = await readStream(ask({ input: [...input, reasoning], tools, reasoning: { effort: 'max' } }))

  expect(first.events).toEqual(events)
  expect((await readStream(resume(first.id, 1))).events).toEqual(events.slice(1))
  expect(received).toEqual([
    {
      url: '/v1/responses',
      authorization: `Bearer ${upstreamKey}`,
      body: { model: 'real-model', input, tools, stream: true },
    },
  ])
})

test.each<[string, string, Answer, string]>([
  ['a refused key', '/v1', refusing(401, `Bad key ${upstreamKey}`), 'MODEL_UPSTREAM_REJECTED .*401: Bad key …$'],
  ['too many requests', '/v1', refusing(429), 'MODEL_UPSTREAM_RATE_LIMITED'],
  ['an outage', '/v1', refusing(503), 'MODEL_FAILED .*503'],
  ['a redirect', '/v1', refusing(307), 'MODEL_FAILED .*redirect'],
  ['a web page', '/v1', refusing(200, '<html>'), 'MODEL_FAILED .*without an event stream'],
  ['a reset', '/v1', response => response.destroy(), "MODEL_FAILED .*can't be reached"],
  ['an early end', '/v1', streaming(chunk({ content: '半' }), '[DONE]'), 'MODEL_STREAM_FAILED'],
  ['a broken event', '/v1', streaming('{"choi'), 'MODEL_STREAM_FAILED'],
  ['an error in a chunk', '/v1', streaming({ error: { message: 'overloaded' } }), 'MODEL_FAILED .*overloaded'],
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
  expect(`${error.code} ${error.message}`).toMatch(new RegExp(`^${told}`))
  expect(received).toHaveLength(1)
})

test('a cancel closes the connection to the service', async () => {
  let isClosed = false
  const { ask, cancel, received } = await aGatewayBefore('/v1', response => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
    response.once('close', () => (isClosed = true))
  })
  const id = idOf(await ask())
  await expect.poll(() => received).toHaveLength(1)
  await expect.poll(async () => (await answerOf(cancel(id))).body.status).toBe('cancelled')
  await expect.poll(() => isClosed).toBe(true)
})

test('settings that are given by halves are refused, not ignored', () => {
  expect(readUpstreamSettings({})).toBeUndefined()
  expect(() => readUpstreamSettings({ VIRELO_MODEL_KEY: upstreamKey })).toThrow('VIRELO_MODEL_URL')
  expect(() => readUpstreamSettings({ VIRELO_MODEL_URL: 'https://models.example/v1' })).toThrow('VIRELO_MODEL_NAME')
  expect(() => settingsFor('file:///v1')).toThrow('VIRELO_MODEL_URL')
  expect(settingsFor('https://models.example/v1/chat/completions?v=2')?.url.href).toBe(
    'https://models.example/v1/chat/completions?v=2',
  )
})
