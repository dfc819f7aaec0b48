/*
 * These tests drive the runtime end to end, with a scripted model on one side and a client on the
 * other. A test queues the model's replies, sends or runs a message, and then compares three views
 * of the result: the messages the client received, the items and turns read back from the thread,
 * and the body of the model's last request. Where a turn must be caught halfway, the script keeps
 * its stream open and the test first waits for a delta, a completed item or a tool request, so
 * that the interrupt or steer surely lands inside the running turn.
 */
import { expect, test } from 'vitest'
import { baseInstructions } from '../../common/runtime/index.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import {
  aSession,
  call,
  event,
  hang,
  resultsOf,
  type Step,
  say,
  textDelta,
  textInput,
  textsOf,
  think,
  usage,
} from '../../tests/support/runtime/index.ts'

const aTool = { type: 'function', name: 'look_up', description: 'Looks up.', inputSchema: { type: 'object' } } as const

test('a turn on the wire', async () => {
  const { client, thread, model } = await aSession({ thread: { dynamicTools: [aTool] } })
  model.script(
    [think('The gene first.'), say('I will look it up.'), call('look_up', { gene: 'TP53' })],
    [say('It is on 17p.'), usage(1234)],
  )

  // `send` returns while the turn is still running, which lets the test answer the tool call
  // itself before it awaits the end.
  const turnId = await thread.send('Where is TP53?', { clientUserMessageId: 'message-1' })
  const request = await client.nextRequest('item/tool/call')
  request.answer({ success: true, contentItems: [{ type: 'inputText', text: '17p13.1' }] })
  const turn = await thread.end()

  // The whole sequence is compared, so an added, missing or reordered message fails here. After
  // the start come, row by row, the user's message and the reasoning, the first answer with its
  // usage, the tool call with the question to the client inside it, and the second answer.
  expect(client.messages.flatMap(({ method }) => method ?? [])).toEqual([
    ...['thread/started', 'turn/started', 'item/started', 'item/completed'],
    ...['item/started', 'item/reasoning/summaryTextDelta', 'item/completed'],
    ...['item/started', 'item/agentMessage/delta', 'item/completed', 'thread/tokenUsage/updated'],
    ...['item/started', 'item/tool/call', 'serverRequest/resolved', 'item/completed'],
    ...['item/started', 'item/agentMessage/delta', 'item/completed', 'thread/tokenUsage/updated'],
    'turn/completed',
  ])
  const items = await thread.items()
  expect(items).toEqual(client.all('item/completed').map(({ item }) => item))
  // The same kind of answer gets two phases: the text that a call follows is `commentary`, and the
  // one that ends the turn is `final_answer`.
  expect(items).toMatchObject([
    { type: 'userMessage', clientId: 'message-1', content: textInput('Where is TP53?') },
    { type: 'reasoning', summary: ['The gene first.'] },
    { type: 'agentMessage', phase: 'commentary' },
    { type: 'dynamicToolCall', id: request.params.callId, success: true },
    { type: 'agentMessage', phase: 'final_answer', text: 'It is on 17p.' },
  ])
  expect(turn).toMatchObject({ id: turnId, status: 'completed', error: null })
  expect(await thread.turns()).toEqual([turn])
  expect(client.all('thread/tokenUsage/updated').at(-1)?.tokenUsage).toEqual({
    last: { totalTokens: 1234 },
    modelContextWindow: 258_400,
  })
  expect(resultsOf(model.lastRequest)).toEqual(['17p13.1'])

  // The id must have the form of a version 7 UUID, whose first 12 hex digits are a time in
  // milliseconds. Divided by 1000 it must lie within 60 seconds of the turn's start. An id of
  // another form gives NaN, which fails the comparison too.
  const [, time = '', rest = ''] = items[0]?.id.match(/^(\w{8})-(\w{4})-7\w{3}-[89ab]\w{3}-\w{12}$/) ?? []
  expect(Math.abs(Number.parseInt(time + rest, 16) / 1000 - turn.startedAt)).toBeLessThan(60)
})

test('each request carries the key, an id of its own, the instructions and the whole conversation', async () => {
  // The environment names a proxy, and still both requests must arrive at the scripted model.
  const { thread, model, folder } = await aSession({
    thread: { developerInstructions: 'Report your files.' },
    env: { HTTP_PROXY: 'http://127.0.0.1:9' },
  })
  model.script([think('Easy.'), say('Two.')])
  await thread.run('One and one?')
  await thread.run('And one more?', { effort: 'max' })

  const first = model.requests[0]
  const second = model.lastRequest
  expect(second).toMatchObject({ url: '/api/model/v1/responses', headers: { authorization: 'Bearer test-key' } })
  expect(new Set(model.requests.map(({ headers }) => headers['x-client-request-id'])).size).toBe(2)
  // The first run names no effort and gets `high`. The second asks for `max`, which must show in
  // its own request.
  expect(first?.body.reasoning).toEqual({ effort: 'high', summary: 'auto' })
  expect(second.body).toMatchObject({ instructions: baseInstructions, stream: true, reasoning: { effort: 'max' } })
  expect(textsOf(second, 'developer').slice(0, 2)).toEqual(['Report your files.', expect.stringContaining(folder)])
  // Developer messages are left out here because they are checked above. The first turn's
  // reasoning goes back to the model in its encrypted form, between the question and the answer it
  // belongs to.
  expect(second.body.input.filter(item => item.role !== 'developer')).toMatchObject([
    { role: 'user', content: [{ type: 'input_text', text: 'One and one?' }] },
    { type: 'reasoning', encrypted_content: 'sealed' },
    { role: 'assistant', content: [{ type: 'output_text', text: 'Two.' }] },
    { role: 'user' },
  ])
})

test("a thread that moves to a user's own endpoint takes neither effort nor reasoning nor free-form calls along", async () => {
  const { thread, model, startRuntime } = await aSession({ catalogEntry: { apply_patch_tool_type: 'freeform' } })
  // With the free-form catalog entry the patch is a custom tool call. Its text is no valid patch,
  // but the call still gets an output, and so leaves a pair in the history for the second half to
  // convert.
  model.script([think('Patch it.'), call('apply_patch', 'not a patch')])
  await thread.run('Begin')
  expect(model.lastRequest.body.input.map(item => item.type)).toContain('custom_tool_call_output')

  const direct = await startRuntime({ direct: true })
  await (await thread.resumeIn(direct)).run('Go on', { model: 'own-model' })

  const { url, headers, body } = model.lastRequest
  expect(url).toBe('/responses')
  expect(headers.authorization).toBe('Bearer proxy-token')
  expect(body.model).toBe('own-model')
  expect(body).not.toHaveProperty('reasoning')
  // The history held reasoning and a custom call with its output. On the user's own endpoint the
  // reasoning is gone, and the pair has become `function_call` and `function_call_output`.
  expect(new Set(body.input.map(item => item.type))).toEqual(
    new Set(['message', 'function_call', 'function_call_output']),
  )
})

test('the first piece of an answer goes out alone, the rest gathered, and a page shows the text so far', async () => {
  const { client, thread, model } = await aSession()
  const pieces = Array.from({ length: 2000 }, (_, index) => `${index} `)
  const reasoning = event({ type: 'response.reasoning_text.delta', content_index: 2, delta: 'Count.' })
  model.script([reasoning, ...pieces.map(textDelta), hang])
  await thread.send('Count')
  // Only the last of the 2000 pieces ends in `1999 `, so after this wait the whole text has
  // reached the client and the deltas can be counted.
  await client.next('item/agentMessage/delta', ({ delta }) => delta.endsWith('1999 '))

  const deltas = client.all('item/agentMessage/delta').map(({ delta }) => delta)
  expect(deltas[0]).toBe('0 ')
  expect(deltas.join('')).toBe(pieces.join(''))
  // 2000 pieces must arrive in fewer than 500 deltas, while the join above proves that gathering
  // loses and reorders nothing.
  expect(deltas.length).toBeLessThan(pieces.length / 4)
  expect(client.all('item/reasoning/textDelta')).toMatchObject([{ contentIndex: 2, delta: 'Count.' }])
  // The one reasoning delta had index 2, so the places 0 and 1 are filled with empty strings. The
  // answer is still `inProgress`, since the stream hangs, yet its page already has the full text.
  expect((await thread.items()).slice(1)).toMatchObject([
    { type: 'reasoning', content: ['', '', 'Count.'] },
    { type: 'agentMessage', status: 'inProgress', text: pieces.join('') },
  ])
})

test('a message that steers an answer already under way is heard before the turn ends, once', async () => {
  const { client, thread, model } = await aSession()
  const steered = deferred()
  // The first answer stays open until `steered` resolves, so both steers and the refused message
  // arrive while it is under way.
  model.script([say('Using hg19.'), () => steered.promise], say('Using hg38.'))
  const expectedTurnId = await thread.send('Align the reads')
  await client.next('item/agentMessage/delta')

  const steer = { threadId: thread.id, expectedTurnId, clientUserMessageId: 'steer-1', input: textInput('Use hg38') }
  await client.request('turn/steer', steer)
  // The repeat has the same client id and must succeed without adding anything: below, the model
  // hears the text once and the thread has two user messages, not three.
  await client.request('turn/steer', steer)
  await expect(thread.send('Another task')).rejects.toMatchObject({ code: -32600 })
  steered.resolve()
  await thread.end()

  // The first answer made no calls and would have ended the turn. The steered message in the inbox
  // makes the turn's loop take one more step, and that request carries it.
  expect(textsOf(model.lastRequest, 'user')).toEqual(['Align the reads', 'Use hg38'])
  expect(await thread.items('userMessage')).toHaveLength(2)
  expect((await thread.items()).at(-1)).toMatchObject({ text: 'Using hg38.', phase: 'final_answer' })
  // A fresh client id keeps this from passing as a repeat of the steer above, so it is refused
  // because the turn is over.
  await expect(client.request('turn/steer', { ...steer, clientUserMessageId: 'too-late' })).rejects.toMatchObject({
    code: -32600,
  })
})

test('a message that is sent again is answered with the turn that has it, and with the end of that turn', async () => {
  const { thread, model } = await aSession()
  const first = await thread.run('Hello', { clientUserMessageId: 'same' })
  const again = await thread.run('Hello', { clientUserMessageId: 'same' })

  // The second run must return the stored turn without asking the model, hence one request and one
  // user message in all.
  expect(again).toEqual(first)
  expect(model.requests).toHaveLength(1)
  expect(await thread.items('userMessage')).toHaveLength(1)
})

test('an interrupt hangs up on the model, keeps what it had said, and can be repeated', async () => {
  const { client, thread, model } = await aSession()
  model.script([textDelta('Half an ans'), hang])
  const turnId = await thread.send('Explain')
  await client.next('item/agentMessage/delta')

  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  // This resolves only when the runtime drops its request. Without that the hanging stream would
  // stay open.
  await model.lastRequest.closed
  const ended = await thread.end()
  await client.request('turn/interrupt', { threadId: thread.id, turnId })

  expect(ended.status).toBe('interrupted')
  expect(await thread.end()).toEqual(ended)
  expect(await thread.items('agentMessage')).toMatchObject([{ status: 'interrupted', text: 'Half an ans' }])
  // An interrupt is no failure: what is thrown after the abort isn't turned into an error, so the
  // client gets no `error` notification.
  expect(client.all('error')).toEqual([])

  await thread.run('Go on from there')
  // The unfinished answer isn't replayed as the assistant's. It comes in a note with the user's
  // role, which the next turn adds because the one before didn't complete.
  expect(textsOf(model.lastRequest, 'user')).toContainEqual(expect.stringContaining('Half an ans'))
})

test('the model hears what it had said before a call that an interrupt kept it from writing', async () => {
  const { client, thread, model } = await aSession()
  // This event opens a call that never gets its input, so the response is cut off after its text
  // is finished but before the call can run.
  const callBegins = event({ type: 'response.output_item.added', item: { type: 'custom_tool_call', name: 'patch' } })
  model.script([say('I will write it in English.'), callBegins, hang])
  const turnId = await thread.send('Write the report')
  await client.next('item/completed', ({ item }) => item.type === 'agentMessage')
  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  await thread.end()

  await thread.run('No, in Chinese')
  expect(textsOf(model.lastRequest, 'user')).toContainEqual(expect.stringContaining('in English'))
})

test('the model also hears how far it had come when its stream broke', async () => {
  const { client, thread, model } = await aSession()
  const breakOff: Step = async ({ response }) => {
    // The stream is broken only after the client has seen the delta, so the half answer has
    // certainly come through before the failure.
    await client.next('item/agentMessage/delta')
    response.destroy()
  }
  model.script([textDelta('Half an ans'), breakOff])
  expect((await thread.run('Explain')).status).toBe('failed')

  await thread.run('Go on from there')
  expect(textsOf(model.lastRequest, 'user')).toContainEqual(expect.stringContaining('Half an ans'))
})

test('a tool that never answers ends with the interrupt, and the next turn has a result for every call', async () => {
  const { client, thread, model } = await aSession({ thread: { dynamicTools: [aTool] } })
  model.script([call('look_up', { gene: 'A' }), call('look_up', { gene: 'B' })])
  const turnId = await thread.send('Look both up')
  const request = await client.nextRequest('item/tool/call')

  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  await thread.end()
  // The answer comes after its question was withdrawn, so it finds no open question and must
  // change nothing.
  request.answer({ success: true, contentItems: [] })
  await thread.run('Never mind')

  expect(client.all('serverRequest/resolved')).toEqual([{ threadId: thread.id, requestId: request.id }])
  // Only the first call had become an item. The second never began, but the model still needs a
  // result for it, which is why the next line expects two.
  expect(await thread.items('dynamicToolCall')).toMatchObject([{ status: 'interrupted', success: null }])
  expect(resultsOf(model.lastRequest)).toEqual(Array(2).fill(expect.stringContaining('interrupted')))
  // The results must come directly after one another and before the two user messages, which are
  // the note on the interrupted turn and the new text.
  expect(model.lastRequest.body.input.slice(-4).map(item => item.role ?? item.type)).toEqual([
    ...['function_call_output', 'function_call_output', 'user', 'user'],
  ])
})
