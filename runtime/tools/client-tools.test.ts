/*
 * Tests the tools that the client carries out, and some built-in ones next to them, from the
 * model's call to the result it reads. The model's answers are scripted; the test plays the
 * client, taking item/tool/call requests and answering or refusing them. The checks look at the
 * requests to the model, the thread's items and the messages sent to the client. Some tests open
 * the thread again in a second runtime, to show that the outcome was stored.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { RequestParams } from '../../common/runtime/index.ts'
import { aSession, call, event, picturesOf, resultsOf, toolNamesOf } from '../../tests/support/runtime/index.ts'

/**
 * The deferLoading flag keeps a tool out of the model's list until a search finds it.
 */
const deferred = (name: string, description: string) =>
  ({ type: 'function', name, description, inputSchema: { type: 'object' }, deferLoading: true }) as const

const dynamicTools: RequestParams<'thread/start'>['dynamicTools'] = [
  { type: 'function', name: 'report_deliverables', description: 'Registers files.', inputSchema: { type: 'object' } },
  {
    type: 'namespace',
    name: 'vrd',
    description: 'Web and drive tools.',
    tools: [
      deferred('vrd_web_search', 'Search the public web.'),
      deferred('vrd_cloud_drive_list', 'List files in the cloud drive.'),
      deferred('browser_act', 'Click in a web page.'),
    ],
  },
]
/**
 * Retired tools are named as namespace, dot, tool in a JSON array.
 */
const env = { VIRELO_RETIRED_DYNAMIC_TOOLS: '["vrd.browser_act"]' }
const textResult = (text: string, success = true) => ({ success, contentItems: [{ type: 'inputText', text }] })

test('deferred tools are offered once they were found, also to the next process, and retired ones never', async () => {
  const { client, thread, model, startRuntime } = await aSession({
    env,
    thread: { dynamicTools, experimentalRawEvents: true },
  })
  // The first answer searches twice, once with a match and once without. The second calls the
  // found tool and the retired one.
  model.script(
    [call('discover_tools', { query: 'the Web' }), call('discover_tools', { query: 'centrifuge' })],
    [call('vrd_web_search', { query: 'TP53' }, 'vrd'), call('browser_act', {}, 'vrd')],
  )
  await thread.send('Search')
  // The web search is the call that gets to the client. The retired tool's call is answered by the
  // runtime.
  const request = await client.nextRequest('item/tool/call')
  request.answer(textResult('{"sources":[]}'))
  await thread.end()

  const [before] = model.requests.map(toolNamesOf)
  expect(before).toEqual(expect.arrayContaining(['report_deliverables', 'discover_tools']))
  expect(before?.filter(name => name.startsWith('vrd.'))).toEqual([])
  expect(request.params).toMatchObject({ tool: 'vrd_web_search', namespace: 'vrd', arguments: { query: 'TP53' } })
  // The slice leaves out the result of the first, successful search.
  expect(resultsOf(model.lastRequest).slice(1)).toEqual([
    expect.stringContaining('No tool matches'),
    '{"sources":[]}',
    expect.stringContaining('retired'),
  ])
  // The first two raw items are the search and its output, joined by one call_id.
  const [searched, found] = client.all('rawResponseItem/completed').map(({ item }) => item)
  expect(searched).toMatchObject({ type: 'tool_search_call', call_id: found?.call_id, arguments: { query: 'the Web' } })
  expect(found).toMatchObject({
    type: 'tool_search_output',
    status: 'completed',
    tools: [{ type: 'namespace', name: 'vrd', tools: [{ name: 'vrd_web_search' }] }],
  })

  // The new runtime offers the found tool, and still not the drive tool, which no search had
  // found.
  await (await thread.resumeIn(await startRuntime({ env }))).run('Again')
  expect(toolNamesOf(model.lastRequest).filter(name => name.startsWith('vrd.'))).toEqual(['vrd.vrd_web_search'])
})

test("the client's answer reaches history and model whole, and its refusals reach the model as results", async () => {
  const { client, thread, model } = await aSession({ thread: { dynamicTools } })
  const png = await sharp({ create: { width: 4, height: 4, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  // Over 50,000 characters, so that a cut anywhere on the way would show.
  const long = JSON.stringify({ files: 'f'.repeat(50_000) })
  // The extra property has to survive into history as well, where the item is compared with this
  // same array.
  const contentItems = [
    { type: 'inputText', text: long, extra: 1 },
    { type: 'inputImage', imageUrl: `data:image/png;base64,${png.toString('base64')}` },
  ]
  model.script(Array(4).fill(call('report_deliverables', { paths: [] })))
  await thread.send('Report')
  const next = () => client.nextRequest('item/tool/call')

  const first = await next()
  // The four calls get a good answer, a failure reported by the tool, a JSON-RPC refusal and an
  // answer of the wrong shape. The last three end as failed.
  first.answer({ success: true, contentItems })
  ;(await next()).answer(textResult('{"code":"NOT_A_FILE"}', false))
  ;(await next()).refuse(-32601, 'Interactive requests unavailable')
  ;(await next()).answer({ contentItems: 'nonsense' })
  await thread.end()

  // A tool outside a namespace is asked for without the field, not with null.
  expect(first.params).not.toHaveProperty('namespace')
  const items = await thread.items('dynamicToolCall')
  expect(items[0]).toMatchObject({ status: 'completed', success: true, contentItems })
  expect(items.slice(1)).toMatchObject(Array(3).fill({ status: 'failed', success: false }))
  expect(resultsOf(model.lastRequest)).toEqual([
    long,
    '{"code":"NOT_A_FILE"}',
    'Interactive requests unavailable',
    expect.stringContaining('could not be read'),
  ])
  expect(picturesOf(model.lastRequest)).toHaveLength(1)
})

test('a question marks the thread as waiting, and is asked again of a client that opens the thread anew', async () => {
  const { client, thread, model } = await aSession()
  const options = ['A', 'B'].map(id => ({ id, label: `Group ${id}` }))
  const questions = {
    purpose: 'decision',
    questions: [{ id: 'q', title: 'Control?', options, recommendedOptionId: 'A' }],
  }
  model.script(call('request_user_input', questions))
  await thread.send('Compare')
  const asked = await client.nextRequest('item/tool/call')
  expect((await thread.read()).status).toEqual({ type: 'active', activeFlags: ['waitingOnUserInput'] })

  // The first question is still open here. Resuming repeats it under the same request id, so one
  // answer settles it.
  await thread.resumeIn(client)
  const again = await client.nextRequest('item/tool/call')
  expect(again.id).toBe(asked.id)
  expect(again.params).toEqual(asked.params)
  again.answer(textResult('{"schema":"vrd.hitl/v1"}'))
  await thread.end()

  expect(asked.params).toMatchObject({ tool: 'request_user_input', arguments: questions })
  expect(resultsOf(model.lastRequest)).toEqual(['{"schema":"vrd.hitl/v1"}'])
  expect((await thread.read()).status).toEqual({ type: 'idle', activeFlags: [] })
})

test('plan, questions, discovery and delegation are offered only where the client asked for them', async () => {
  // Questions are switched off by the environment and plans by the config line, while nothing is
  // set here for discovery or delegation.
  const { thread, model } = await aSession({
    env: { VRD_BLOCKING_HITL: '0' },
    lines: ['tools.update_plan.enabled=false'],
  })
  await thread.run('Hello')
  expect(toolNamesOf(model.lastRequest).filter(name => /plan|user_input|discover|collaboration/.test(name))).toEqual([])
})

test('a call that is wrong tells the model why, and only a valid plan reaches the client', async () => {
  const { client, thread, model } = await aSession()
  const running = { step: 'Align', status: 'in_progress' }
  const broken = { type: 'function_call', call_id: 'broken', name: 'update_plan', arguments: '{"plan":[' }
  // An unknown tool, unreadable arguments and two steps in progress at once each give a result
  // that names the fault. The fourth call is valid and is the one plan that the client sees.
  model.script([
    call('fly', {}),
    event({ type: 'response.output_item.done', item: broken }),
    call('update_plan', { plan: [running, running] }),
    call('update_plan', { explanation: 'Why', plan: [running] }),
  ])
  const { id: turnId } = await thread.run('Plan')

  expect(resultsOf(model.lastRequest)).toEqual(
    ['no tool named fly', 'not valid JSON', 'Only one step', 'updated'].map(text => expect.stringContaining(text)),
  )
  expect(client.all('turn/plan/updated')).toEqual([
    { threadId: thread.id, turnId, explanation: 'Why', plan: [running] },
  ])
})

test('the answer to a secret question lies sealed on the disk, and a later process still knows it', async () => {
  const env = { VRD_BLOCKING_HITL: '1' }
  const { client, thread, model, home, startRuntime } = await aSession({ env })
  model.script([call('request_user_input_async', { questions: [{ title: '密码？', secret: true }] })])
  await thread.send('登录')
  ;(await client.nextRequest('item/tool/call')).answer(textResult('open-sesame'))
  await thread.end()

  // A second runtime has to recover the answer from what was stored, as its request to the model
  // needs the plain text.
  const later = await thread.resumeIn(await startRuntime({ env }))
  await later.run('再试一次')
  expect(resultsOf(model.lastRequest)).toEqual(['open-sesame'])
  expect(await later.items('dynamicToolCall')).toMatchObject([{ contentItems: [{ text: 'open-sesame' }] }])
  // Copying is included so that the copy's files are searched too.
  await client.request('thread/fork', { threadId: thread.id, operationId: 'copy' })
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  // Searches raw bytes, so the plain answer would be found in a binary file as well as in text.
  const inTheOpen = files.filter(file => readFileSync(join(file.parentPath, file.name)).includes('open-sesame'))
  expect(inTheOpen).toEqual([])
})
