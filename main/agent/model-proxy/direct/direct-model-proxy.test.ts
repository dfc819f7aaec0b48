/*
 * Runs the proxy between a real fetch and a local model endpoint, and looks at both what the
 * endpoint received and what the client got back. Each test scripts the endpoint's answer, sends
 * the same streaming request through the helper and reads the response. They cover translation
 * both ways, odd but accepted chunks, streams that must fail, and a refused key.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  callPiece,
  chunk,
  type EndpointAnswer,
  refusing,
  startModelEndpoint,
  streaming,
} from '../../../../tests/support/services/model-endpoint.ts'
import { DirectModelProxy } from './direct-model-proxy.ts'

/**
 * The namespace makes the chat name "vrd__search", so the tests also cover the way back to the two
 * separate fields.
 */
const tools = [{ type: 'namespace', name: 'vrd', tools: [{ type: 'function', name: 'search', parameters: {} }] }]
const call = (name: string) => callPiece(0, { name, arguments: '{}' }, 'c1')

async function askThrough(answer: EndpointAnswer) {
  const { origin, received } = await startModelEndpoint(answer)
  const proxy = new DirectModelProxy({ endpoint: origin, apiKey: 'key', protocol: 'chat-completions', request: fetch })
  // Registered before the request is sent, so the proxy is closed even if the fetch fails.
  onTestFinished(() => proxy.close())
  const body = JSON.stringify({ model: 'm', input: '你好', stream: true, tools })
  const headers = { authorization: `Bearer ${proxy.token}` }
  return { received, response: await fetch(`${await proxy.listen()}/responses`, { method: 'POST', body, headers }) }
}

test('request and answer are translated, and the endpoint gets its own key', async () => {
  const { received, response } = await askThrough(
    streaming(chunk({ content: '好🧬' }), call('vrd__search'), chunk({}, 'tool_calls'), '[DONE]'),
  )
  // The last event carries the whole response, so the text after the final "data: " is enough to
  // check the result.
  const last = (await response.text()).split('data: ').at(-1) ?? ''
  expect(received).toMatchObject([
    { url: '/chat/completions', authorization: 'Bearer key', body: { messages: [{ role: 'user', content: '你好' }] } },
  ])
  expect(JSON.parse(last).response.output).toMatchObject([
    { content: [{ text: '好🧬' }] },
    { call_id: 'c1', namespace: 'vrd', name: 'search' },
  ])
})

test('thinking among the text is left out, and an empty choice beside the usage costs no answer', async () => {
  // The thinking holds a text part of its own, which would show up in the output if nested parts
  // were read.
  const thinking = { type: 'thinking', thinking: [{ type: 'text', text: '想' }] }
  const { response } = await askThrough(
    streaming(
      chunk({ content: [thinking, { type: 'text', text: '好' }] }),
      chunk({ content: '的' }, 'stop'),
      { ...chunk({ content: '' }, 'stop'), usage: { total_tokens: 3 } },
      '[DONE]',
    ),
  )
  const last = (await response.text()).split('data: ').at(-1) ?? ''
  // The answer is "好的" without "想". The usage is taken although it comes after the first finish
  // reason.
  expect(JSON.parse(last).response).toMatchObject({
    output: [{ content: [{ text: '好的' }] }],
    usage: { total_tokens: 3 },
  })
})

// The status and headers have gone out before these faults show, so a broken connection is the
// only sign left. That is why reading the body must reject, and not merely return an error status.
test.each([
  ['more text after its end', [chunk({ content: '好' }, 'stop'), chunk({ content: '的' }), '[DONE]']],
  ['no [DONE]', [chunk({ content: '好' }, 'stop')]],
  ['an undeclared function', [call('other'), chunk({}, 'tool_calls'), '[DONE]']],
  ['an unknown finish reason', [chunk({}, 'error'), '[DONE]']],
])('a stream with %s breaks the connection', async (_name, events) => {
  await expect(askThrough(streaming(...events)).then(({ response }) => response.text())).rejects.toThrow()
})

test("a refused key is told without the endpoint's words", async () => {
  const { response } = await askThrough(refusing(401, 'Bad key'))
  expect(response.status).toBe(401)
  // Compares the whole body, so any extra field with the endpoint's "Bad key" would fail the test.
  expect(await response.json()).toEqual({ error: { message: '模型鉴权失败，请检查模型配置。' } })
})
