/*
 * Runs whole turns of the runtime through the gateway against a scripted upstream model, and
 * checks both what the thread shows and what the upstream is sent next. Answers are given in the
 * order in which the requests come, so an index into `received` names one step of the
 * conversation. The cases cover reasoning that must travel back with a tool call, in both wire
 * forms, and a history that grows too long for the model.
 */
import { expect, test } from 'vitest'
import { aSession } from '../../../tests/support/runtime/index.ts'
import {
  callPiece,
  chunk,
  type EndpointAnswer,
  refusing,
  streaming,
} from '../../../tests/support/services/model-endpoint.ts'
import { defaultModelId } from '../model-entry.ts'
import { aGatewayBefore } from './upstream.fixture.ts'

/**
 * The runtime talks to the gateway with a token of the local services; the upstream key is known
 * only to the gateway's settings.
 */
async function aThreadOn(path: string, ...answers: EndpointAnswer[]) {
  const { services, received } = await aGatewayBefore(path, ...answers)
  const { thread } = await aSession({
    lines: [`model_providers.vrd.base_url="${services.origin}/api/model/v1"`],
    env: { VRD_MODEL_API_KEY: services.tokenFor() },
    catalogEntry: { slug: defaultModelId },
    thread: { model: defaultModelId },
  })
  return { thread, received }
}

const command = { name: 'run_command', arguments: '{"command":"true"}' }
const saying = (content: string) => streaming(chunk({ content }, 'stop'))
const detail = (fields: object) => ({ type: 'reasoning.text', index: 0, ...fields })
const thinking = (text: string) => ({ type: 'thinking', thinking: [{ type: 'text', text }] })
const sealed = (data: string) => ({ type: 'reasoning.encrypted', index: 0, data })

// Each row holds its name, the deltas that are streamed, the fields expected on the message that
// made the call, and the fields expected on an earlier message that had no reasoning.
test.each<[string, object[], object, object]>([
  [
    'two fields that repeat each other',
    ['先', '查'].map(text => ({ reasoning_content: text, reasoning: text })),
    { reasoning_content: '先查' },
    { reasoning_content: '' },
  ],
  ['`reasoning`', [{ reasoning: '先' }, { reasoning: '查' }], { reasoning: '先查' }, { reasoning: '' }],
  [
    'details that are signed after the text',
    [
      ...['先', '查'].map(text => ({ reasoning: text, reasoning_details: [detail({ text, signature: '' })] })),
      { content: '稍等', reasoning_details: [detail({ signature: 'signed' })] },
    ],
    { content: '稍等', reasoning: '先查', reasoning_details: [detail({ text: '先查', signature: 'signed' })] },
    { reasoning: '', reasoning_details: [] },
  ],
  [
    'details alone, some encrypted',
    [{ reasoning_details: [detail({ text: '先查' })] }, { reasoning_details: [sealed('a'), sealed('b')] }],
    { reasoning_details: [detail({ text: '先查' }), sealed('a'), sealed('b')] },
    { reasoning_details: [] },
  ],
  [
    'parts of the content',
    [{ content: [thinking('先')] }, { content: [thinking('查'), { type: 'text', text: '稍' }] }, { content: '等' }],
    { content: [thinking('先查'), { type: 'text', text: '稍等' }] },
    {},
  ],
])('reasoning in %s is shown once and handed back as it came', async (_name, deltas, returned, filled) => {
  // One chunk for each delta, then the call, then the finish reason, so the reasoning is complete
  // before the call is made.
  const calling = streaming(...deltas.map(delta => chunk(delta)), callPiece(0, command, 'c1'), chunk({}, 'tool_calls'))
  // The first answer ends a turn without reasoning. The second makes the call and the third ends
  // that turn, so `received[2]` is the request that carries the result of the call.
  const { thread, received } = await aThreadOn('/v1', saying('你好'), calling, saying('完成'))
  await thread.run('你好')

  expect(await thread.run('查一下')).toMatchObject({ status: 'completed' })
  // Exactly one item with one text: fields that repeat each other must not give it twice, and
  // pieces must be joined.
  expect(await thread.items('reasoning')).toMatchObject([{ summary: ['先查'] }])
  // `returned` is spread last, so a row with content of its own replaces the null. The first
  // message gets the same reasoning fields in empty form, though the model sent none with it.
  expect(received[2]?.body.messages?.filter(({ role }) => role === 'assistant')).toEqual([
    { role: 'assistant', content: '你好', ...filled },
    { role: 'assistant', content: null, tool_calls: [{ id: 'c1', type: 'function', function: command }], ...returned },
  ])
})

test('in the Responses form the content of reasoning goes back with the result of the call', async () => {
  const reasoning = { type: 'reasoning', summary: [], content: [{ type: 'reasoning_text', text: '先查' }] }
  const answering = (...output: object[]) => streaming({ type: 'response.completed', response: { output } })
  // The id is added only to what the model answers. The comparison below expects the item without
  // it, so an id that was sent back would fail the test.
  const calling = answering({ ...reasoning, id: 'r1' }, { type: 'function_call', call_id: 'c1', ...command })
  const { thread, received } = await aThreadOn('/responses', calling, answering())

  await thread.run('查一下')
  expect(received[1]?.body.input).toContainEqual(reasoning)
})

test('a thread that has outgrown a context smaller than the directory says is compacted, and goes on', async () => {
  // Measures the history by its filler. Two long answers split into 2001 pieces and pass; three
  // give 3001, which is over 2500, and are refused.
  const smallModel: EndpointAnswer = (response, body) => {
    const isFull = JSON.stringify(body.messages).split('data ').length > 2500
    if (isFull) return refusing(400, '{"error":{"message":"The maximum context length is 2500"}}')(response, body)
    // A request that offers no tools gets the short summary; a usual turn gets a thousand words of
    // filler.
    const content = body.tools ? 'data '.repeat(1000) : '摘要。'
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    return response.end(`data: ${JSON.stringify(chunk({ content }, 'stop'))}\n\n`)
  }
  const { thread, received } = await aThreadOn('/v1', smallModel)

  for (const text of ['一', '二', '三', '四', '五'])
    expect(await thread.run(text)).toMatchObject({ status: 'completed' })
  // The fourth turn is the first to carry three long answers. One compaction must be enough for it
  // and for the fifth.
  expect(await thread.items('contextCompaction')).toMatchObject([{ status: 'completed' }])
  // The summary stands after the fourth question and before the fifth, in place of the long
  // answers.
  expect(JSON.stringify(received.at(-1)?.body.messages)).toMatch(/四.*摘要。.*五/)
})
