/*
 * Drives a real runtime process over its standard streams, one JSON message per line, and checks
 * its edges: poor configuration, lines that are no request, messages beyond the size limits, and
 * output without end. Tests of the protocol alone use a bare client, while the others open a
 * session whose model follows a script. That script has to be set before the message that starts
 * the turn. What the model was told is then read from its last request, and memory from `/proc`,
 * which needs Linux.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import {
  aSession,
  aWorkplace,
  call,
  RuntimeClient,
  resultsOf,
  runtimeProgram,
  say,
  TestThread,
} from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'

const aTool = { type: 'function', name: 'capture', inputSchema: { type: 'object' } } as const
/**
 * `VmHWM` is the highest resident size so far, in kB, so it never falls and a peak between two
 * readings can't be missed. If the line is absent the result is NaN, which fails every
 * `toBeLessThan`.
 */
const peakBytesOf = (pid: number) =>
  Number(readFileSync(`/proc/${pid}/status`, 'utf8').match(/VmHWM:\s+(\d+)/)?.[1]) * 1024

/**
 * Stopping is registered with the test, so the process ends even when an assertion throws first.
 */
async function aBareRuntime(home: string, lines: string[] = []) {
  const client = new RuntimeClient({ home, lines })
  onTestFinished(async () => void (await client.stop()))
  return client
}

test('without any provider, and with lines that it can make nothing of, it still keeps the catalogue', async () => {
  // Only the parent exists. The log read from this folder further down shows that the runtime
  // creates it.
  const home = join(await temporaryFolder(), 'not-yet-there')
  const client = await aBareRuntime(home, ['unknown.key=1', 'model={"secret', 'model_providers=3'])
  // Initializing is required once and allowed once: a request before it and a second call are both
  // refused.
  await expect(client.request('thread/list', {})).rejects.toThrow('Not initialized')
  await client.initialize()
  await expect(client.initialize()).rejects.toThrow('Already initialized')

  expect(await client.request('thread/list', { limit: 1 })).toEqual({ data: [], nextCursor: null })
  await expect((await TestThread.start(client, {})).send('Hello')).rejects.toThrow('No model is configured')
  const log = readFileSync(join(home, 'log/runtime.log'), 'utf8')
  // The log names the key of the broken line but not its text, since a value that can't be parsed
  // may still be a credential.
  expect(log).toContain('"key":"model"')
  expect(log).not.toContain('secret')
  client.child.stdin.end()
  expect(await client.ended).toBe(0)
})

test('a database that cannot be opened fails every request', async () => {
  const home = await temporaryFolder()
  // A folder in the place of the database file makes opening it fail whatever the user's
  // permissions are. Initializing still succeeds, and the error arrives with the first request.
  mkdirSync(join(home, 'state_5.sqlite'))
  const client = await aBareRuntime(home)
  await client.initialize()

  await expect(client.request('thread/list', {})).rejects.toMatchObject({ code: -32603 })
})

test('another command line gets the usage, and nothing on the standard output', () => {
  const { status, stdout, stderr } = spawnSync(runtimeProgram, ['--help'], { encoding: 'utf8' })
  expect({ status, stdout, stderr }).toEqual({ status: 2, stdout: '', stderr: expect.stringContaining('app-server') })
})

test('what is no request is refused with its code, and the next request is served', async () => {
  const client = await (await aWorkplace()).startRuntime()
  for (const line of ['not JSON', '[]', 'null']) {
    // `[]` and `null` are valid JSON but get the same code as text that is none. The answer has a
    // null id because there is no id to repeat.
    client.child.stdin.write(`  \r\n${line}\n`)
    expect(await client.take(message => message.id === null)).toMatchObject({ error: { code: -32700 } })
  }
  // `constructor` exists on every plain object, so a careless lookup by method name would find it.
  // A parameter of the wrong shape gives -32602, a well-formed cursor that means nothing -32600.
  for (const [method, params, code] of [
    ['thread/explode', {}, -32601],
    ['constructor', {}, -32601],
    ['thread/read', { threadId: 7 }, -32602],
    ['thread/start', { sandbox: 'anything-goes' }, -32602],
    ['thread/list', { cursor: 'made up' }, -32600],
  ] as const) {
    await expect(client.requestUnchecked(method, params), method).rejects.toMatchObject({ code })
  }

  const line = Buffer.from(
    '{"id":"a","method":"project/create","params":{"name":"蛋白","roots":[],"idempotencyKey":"k"}}\n',
  )
  // The character takes three bytes in UTF-8, and the cut falls after the first. Decoding each
  // chunk by itself would garble the name.
  const insideCharacter = line.indexOf('蛋') + 1
  client.child.stdin.write(
    Buffer.concat([Buffer.from('{"id":"b","method":"project/list"}\n'), line.subarray(0, insideCharacter)]),
  )
  // The answer to `b` proves that the first chunk has been read, so the rest arrives separately.
  await client.take(message => message.id === 'b')
  client.child.stdin.write(line.subarray(insideCharacter))
  expect(await client.take(message => message.id === 'a')).toMatchObject({ result: { project: { name: '蛋白' } } })
})

test('a message of 9 MiB is refused to whoever waits for it, and an endless one is not kept', async () => {
  const { client, thread, model } = await aSession({ thread: { dynamicTools: [aTool] } })
  const text = 'x'.repeat(9 * MiB)
  await expect(thread.send(text)).rejects.toThrow('at most 8 MiB')

  model.script(call('capture', {}))
  await thread.send('Capture')
  ;(await client.nextRequest('item/tool/call')).answer({ success: true, contentItems: [{ type: 'inputText', text }] })
  // The oversized tool result does not break the turn; the model gets the refusal as the result of
  // its call.
  expect(await thread.end()).toMatchObject({ status: 'completed' })
  expect(resultsOf(model.lastRequest)).toEqual([expect.stringContaining('at most 8 MiB')])

  // Fifty chunks of 8 MiB make one line of 400 MiB. The read that follows is answered only after
  // that line has passed, so the second measurement covers all of it.
  const before = peakBytesOf(client.pid)
  const chunk = Buffer.alloc(8 * MiB, 'x')
  for (let count = 0; count < 50; count++) client.child.stdin.write(chunk)
  client.child.stdin.write('\n')
  await thread.read()
  expect(peakBytesOf(client.pid) - before).toBeLessThan(150 * MiB)
})

test('no message to the client passes its limit: pages end early, and an item that is too large is cut', async () => {
  const { client, thread, model } = await aSession({ thread: { dynamicTools: [aTool] } })
  const sizes = [6 * MiB, 3 * MiB, 7.8 * MiB]
  model.script(
    sizes.map(() => call('capture', {})),
    say('y'.repeat(300_000)),
  )
  await thread.send('Capture')
  for (const size of sizes) {
    const contentItems = [{ type: 'inputText', text: 'x'.repeat(size) }]
    ;(await client.nextRequest('item/tool/call')).answer({ success: true, contentItems })
  }
  await thread.end()

  const lengths = (await thread.items('dynamicToolCall')).map(item => JSON.stringify(item.contentItems).length)
  // The results of 6 and 3 MiB come back whole, although together they exceed 8 MiB. The one of
  // 7.8 MiB is cut to less than half a MiB, which rounds to 0.
  expect(lengths.map(length => Math.round(length / MiB))).toEqual([6, 3, 0])
  expect((await thread.items('agentMessage'))[0]?.text).toHaveLength(200_000)
  expect(model.lastRequest.bytes).toBeLessThan(MiB)
  await expect(client.request('thread/read', { threadId: thread.id, includeTurns: true })).rejects.toThrow('in pages')
})

test('a command that prints without end, while the client reads nothing, fills neither memory nor pipe', async () => {
  const { client, thread, model } = await aSession()
  model.script(call('run_command', { command: 'yes endless output', wait_ms: 120_000 }))
  await thread.send('Print')
  await client.next('item/commandExecution/outputDelta')
  // From here nobody drains the pipe. The second model request shows that the command was ended
  // and the turn went on regardless.
  client.child.stdout.pause()
  await expect.poll(() => model.requests.length, { timeout: 100_000 }).toBe(2)
  client.child.stdout.resume()
  await thread.end()

  const [command] = await thread.items('commandExecution')
  expect(command).toMatchObject({ status: 'failed' })
  expect(command?.aggregatedOutput).toHaveLength(200_000)
  expect(JSON.stringify(client.all('item/commandExecution/outputDelta')).length).toBeLessThan(2 * MiB)
  expect(Buffer.byteLength(resultsOf(model.lastRequest).join())).toBeLessThan(10_100)
  expect(peakBytesOf(client.pid)).toBeLessThan(400 * MiB)
})
