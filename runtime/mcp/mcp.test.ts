/*
 * Runs whole runtimes with tool servers as separate processes, and checks what the model was
 * offered, what the thread stored and what the servers did to files. `serverLine` puts a server
 * into the settings as an override line. Most servers are example programs of the SDK or the
 * bundled odd server, which can crash, hang or send a picture on demand. Only the last test calls
 * a function of the program directly. Effects in another process are polled for where they may
 * come late.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { bundleProgram } from '../../tests/support/machine/programs.ts'
import {
  aSession,
  aWorkplace,
  call,
  delegationConfig,
  picturesOf,
  TestThread,
  textsOf,
  toolNamesOf,
} from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { callTool, patiently } from '../tools/tool-calls.fixture.ts'
import { modelNameOf } from './mcp-tool.ts'

const example = (name: string) => resolve(`node_modules/@modelcontextprotocol/sdk/dist/esm/examples/server/${name}.js`)

function serverLine(name: string, settings: object): string {
  // `settings` comes last, so a test can replace the 25 seconds with a shorter limit.
  const members = Object.entries({ startup_timeout_sec: 25, ...settings })
  // Makes one TOML inline table, such as
  // `mcp_servers.odd={startup_timeout_sec=25,command="/bin/sleep",args=["60"]}`. JSON text serves
  // as TOML for the strings, numbers, booleans and string arrays used here, but would not for a
  // nested object.
  return `mcp_servers.${name}={${members.map(([key, value]) => `${key}=${JSON.stringify(value)}`).join(',')}}`
}

const stdio = (script: string) => ({ command: process.execPath, args: [script] })
const mcpToolsOf = (names: string[]) => names.filter(name => name.startsWith('mcp__'))

let oddServer: string
beforeAll(async () => {
  // Bundled once for all tests, as the server runs in a process of its own and has to be started
  // from a script.
  oddServer = await bundleProgram('runtime/mcp/odd-server.fixture.ts')
})

async function anOddSession(settings: object = {}) {
  const cwd = await temporaryFolder()
  // The returned `cwd` is the fresh folder even if `settings` names another, so a test that passes
  // its own must look there.
  return { ...(await aSession({ lines: [serverLine('odd', { ...stdio(oddServer), cwd, ...settings })] })), cwd }
}

test('the tool of a server on standard streams is offered, called and stored', async () => {
  const session = await aSession({ lines: [serverLine('weather', stdio(example('mcpServerOutputSchema')))] })
  const input = { country: 'CN', city: '上海' }
  expect(await callTool(session, 'mcp__weather__get_weather', input)).toContain('"humidity"')
  // The wrong input comes back as a result with `isError`, not as a thrown error, which is why the
  // second item below is failed and yet has a result.
  expect(await callTool(session, 'mcp__weather__get_weather', { city: 1 })).toContain('The tool reported an error.')

  expect(session.model.lastRequest.body.tools?.find(({ name }) => name.startsWith('mcp__'))).toMatchObject({
    description: 'Get weather information for a city',
    parameters: { required: ['city', 'country'] },
  })
  expect(await session.thread.items('mcpToolCall')).toMatchObject([
    {
      server: 'weather',
      tool: 'get_weather',
      arguments: input,
      status: 'completed',
      result: { structuredContent: { wind: {} } },
    },
    { status: 'failed', result: { isError: true } },
  ])
})

/**
 * Port 0 lets the system choose. The number must be known beforehand, because the restarted server
 * has to come back at the same address.
 */
async function aFreePort(): Promise<number> {
  const server = createServer().listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // The port must be free again before the example can listen on it.
  await once(server.close(), 'close')
  return port
}

async function startHttpExample(port: number) {
  const server = spawn(process.execPath, [example('simpleStreamableHttp')], { env: { MCP_PORT: String(port) } })
  onTestFinished(() => void server.kill('SIGKILL'))
  // Its first output is taken as the sign that it is ready for requests.
  await once(server.stdout, 'data')
  return server
}

test('a server over HTTP offers only the enabled tools, and is found again after its restart', async () => {
  const port = await aFreePort()
  const server = await startHttpExample(port)
  const settings = { url: `http://127.0.0.1:${port}/mcp`, enabled_tools: ['greet', 'list-files'] }
  const session = await aSession({ lines: [serverLine('web', settings)] })

  expect(await callTool(session, 'mcp__web__greet', { name: '李' })).toBe('Hello, 李!')
  expect(await callTool(session, 'mcp__web__list-files', {})).toContain('file:///example/file1.txt')
  // Names the whole list, so a tool outside `enabled_tools` would fail the test.
  expect(mcpToolsOf(toolNamesOf(session.model.lastRequest))).toEqual(['mcp__web__greet', 'mcp__web__list-files'])

  server.kill('SIGKILL')
  // Without this wait the new server could find the port still taken.
  await once(server, 'close')
  await startHttpExample(port)
  // The first call still carries the old session. Its failure makes `Connection.call` close the
  // connection, so the next call gets a new session.
  expect(await callTool(session, 'mcp__web__greet', { name: '李' })).toContain('Session not found')
  expect(await callTool(session, 'mcp__web__greet', { name: '李' })).toBe('Hello, 李!')
})

test('with host approval each call is announced, then asked for, and made only when accepted', async () => {
  const session = await anOddSession({ host_approval: true })
  const { client, cwd } = session
  // `z` stands before `a`, and a member is null, so a copy that sorts keys or drops nulls would
  // give another JSON text.
  const input = { z: 1, a: { y: [2], b: null } }

  // A cancelled question and a refused request must both count as no. The accepting answer comes
  // last, so that the folder stays empty until then.
  for (const answer of [
    { result: { action: 'cancel' } },
    { error: { code: -32601, message: 'no' } },
    { result: { action: 'accept' } },
  ]) {
    // Not awaited yet: the call can't finish before the question below is answered.
    const result = callTool(session, 'mcp__odd__touch', input)
    const { id, params } = await client.nextRequest('mcpServer/elicitation/request')
    const item = client.all('item/started').at(-1)?.item
    expect(params).toMatchObject({
      serverName: 'odd',
      _meta: { divur_approval_kind: 'mcp_tool_call', tool_name: 'touch', tool_call_id: item?.id },
    })
    // The client compares these two as texts.
    const announced = item?.type === 'mcpToolCall' ? item.arguments : undefined
    expect(JSON.stringify([params._meta.tool_params, announced])).toBe(JSON.stringify([input, input]))
    // Checked while the question is open, which shows that the tool has not run ahead of the
    // answer.
    expect(await readdir(cwd)).toEqual([])
    client.send({ id, ...answer })
    await result
  }
  expect(await readFile(join(cwd, 'touched'), 'utf8')).toBe('x')
  const items = await session.thread.items('mcpToolCall')
  expect(items.map(item => item.status)).toEqual(['failed', 'failed', 'completed'])
})

test('a server with a writable folder can write nowhere else, not even through a link that a command has made', async () => {
  const cwd = await temporaryFolder()
  const session = await anOddSession({ cwd, writable_folder: cwd })
  // Shows first that the folder itself can be written to, so the later refusal must come from
  // where the link leads.
  expect(await callTool(session, 'mcp__odd__touch', {})).toBe('touched')

  // Another temporary folder would be writable, but the home isn't.
  const target = join(session.home, 'settings')
  // A link can't be made where a file already exists.
  await rm(join(cwd, 'touched'))
  await symlink(target, join(cwd, 'touched'))
  expect(await callTool(session, 'mcp__odd__touch', {})).toContain('read-only')
  // The error text alone would not prove that nothing was written through the link.
  expect(existsSync(target)).toBe(false)
})

test('a picture reaches the model, and too large an answer does not break the connection', async () => {
  const session = await anOddSession()
  expect(await callTool(session, 'mcp__odd__screenshot', {})).toBe('(no text)')
  expect(picturesOf(session.model.lastRequest)).toHaveLength(1)
  expect(await callTool(session, 'mcp__odd__flood', {})).toMatch(/^ACGT/)
  // Reading the items back shows that the client's connection survived the large answer.
  expect(await session.thread.items('mcpToolCall')).toMatchObject([{ status: 'completed' }, { status: 'completed' }])
})

test('structured content stands in for missing content, and a tool that requires tasks is not offered', async () => {
  const session = await anOddSession()
  expect(await callTool(session, 'mcp__odd__structured', {})).toBe('{"reads":42}')
  // Shows that the list did arrive, without which the next line would pass for an empty one.
  expect(toolNamesOf(session.model.lastRequest)).toContain('mcp__odd__touch')
  expect(toolNamesOf(session.model.lastRequest)).not.toContain('mcp__odd__task')
})

test('a tool that never answers fails at its time limit', async () => {
  // 0.05 s becomes a limit of 50 ms for the request.
  const session = await anOddSession({ tool_timeout_sec: 0.05 })
  expect(await callTool(session, 'mcp__odd__hang', {})).toContain('timed out')
  expect(await session.thread.items('mcpToolCall')).toMatchObject([
    { status: 'failed', error: { message: expect.any(String) } },
  ])
})

test('an interrupt calls off the running call at the server', async () => {
  const { client, model, thread, cwd } = await anOddSession()
  model.script(call('mcp__odd__hang', {}))
  const turnId = await thread.send('Wait.')
  // The server's file tells that the call has arrived. An interrupt sent earlier might stop the
  // turn before there is anything to call off.
  await expect.poll(() => readdir(cwd), patiently).toContain('hanging')
  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  // This file comes from the server, so it proves that the cancellation went beyond the runtime.
  await expect.poll(() => readdir(cwd), patiently).toContain('cancelled')
  await thread.end()
  expect(await thread.items('mcpToolCall')).toMatchObject([{ status: 'interrupted' }])
})

test('a server that crashed is started again, never sees the key of the model, and ends with the runtime', async () => {
  const session = await anOddSession()
  expect(await callTool(session, 'mcp__odd__crash', {})).toContain('Connection closed')
  // This call succeeds only if a new process has taken the place of the crashed one.
  const identity = (await callTool(session, 'mcp__odd__identity', {})) ?? ''
  expect(identity).not.toContain('test-key')

  await session.client.stop()
  // On Linux a process that has exited but was not yet reaped keeps its entry in `/proc`, but its
  // `cwd` no longer resolves, so it counts as ended.
  await expect.poll(() => existsSync(`/proc/${JSON.parse(identity).pid}/cwd`), patiently).toBe(false)
})

test('a server that has closed its input is ended, and started again', async () => {
  const session = await anOddSession()
  const pidOf = (identity = '') => JSON.parse(identity).pid
  const first = pidOf(await callTool(session, 'mcp__odd__identity', {}))
  expect(await callTool(session, 'mcp__odd__deafen', {})).toBe('deaf')
  // The call that meets the closed pipe fails and is not repeated; the one after it reaches a new
  // process.
  expect(await callTool(session, 'mcp__odd__touch', {})).toContain('EPIPE')
  expect(pidOf(await callTool(session, 'mcp__odd__identity', {}))).not.toBe(first)
  // Not polled: the first process must be gone by the time its successor has answered.
  expect(existsSync(`/proc/${first}/cwd`)).toBe(false)
})

// Three ways to fail: there is no such program, its path leads through something that is no
// folder, or it starts and does not answer within 50 ms.
test.each([
  ['is missing', { command: '/missing' }],
  ['lies in no folder', { command: '/dev/null/server' }],
  ['stays silent', { command: '/bin/sleep', args: ['60'], startup_timeout_sec: 0.05 }],
])('a server that %s refuses the thread only when it is required', async (_, settings) => {
  // The thread is started by hand here, because its start is what must be refused.
  const { folder, startRuntime } = await aWorkplace()
  const start = async (required: boolean) =>
    TestThread.start(await startRuntime({ lines: [serverLine('broken', { ...settings, required })] }), { cwd: folder })

  await expect(start(true)).rejects.toThrow('The MCP server broken could not be started')
  // An optional server costs the turn its tools, not its success.
  expect((await (await start(false)).run('Hello.')).status).toBe('completed')
})

test('a server that was missing in the first turn is offered once it is there', async () => {
  // Nothing exists at this path during the first turn, so the first attempt to connect fails.
  const program = join(await temporaryFolder(), 'server')
  const { thread, model } = await aSession({ lines: [serverLine('late', { command: program })] })
  await thread.run('Hello.')
  // `exec` replaces the shell, so the server itself is the process that the runtime started.
  await writeFile(program, `#!/bin/sh\nexec '${process.execPath}' '${oddServer}'\n`, { mode: 0o755 })
  async function toolsOfNextTurn() {
    await thread.run('Again.')
    return mcpToolsOf(toolNamesOf(model.lastRequest))
  }
  // Each poll runs a whole turn. `beginTurn` connects again without waiting, so the tool may be
  // offered only a turn or more later.
  await expect.poll(toolsOfNextTurn, patiently).toContain('mcp__late__touch')
})

test('a thread can be resumed and read without its required server, but takes no turn', async () => {
  const { folder, startRuntime } = await aWorkplace()
  // The first runtime has no such server, so the thread can be created and given a turn to store.
  const first = await startRuntime()
  const thread = await TestThread.start(first, { cwd: folder })
  await thread.run('Hello.')
  await first.stop()

  const second = await startRuntime({ lines: [serverLine('broken', { command: '/missing', required: true })] })
  // A resume doesn't go through `prepareThread`, so the missing server isn't noticed until the
  // turn asks for its tools.
  const resumed = await thread.resumeIn(second)
  expect(await resumed.run('Again.')).toMatchObject({
    status: 'failed',
    error: { message: expect.stringContaining('The MCP server broken could not be started') },
  })
})

test.each([
  ['is switched off', { enabled: false }, []],
  ['belongs to a runtime that keeps the catalogue', {}, ['thread_unload_delay_secs=0']],
])('a server that %s is not started', async (_, settings, lines) => {
  // The server is required and its program is missing, so an attempt to start it would refuse the
  // thread and fail the test.
  const line = serverLine('broken', { command: '/missing', required: true, ...settings })
  await expect(aSession({ lines: [line, ...lines] })).resolves.toBeDefined()
})

test('a sub-agent gets no server that is for the root only', async () => {
  const counter = stdio(example('progressExample'))
  // Both servers run the same program, so the lists below can differ only by `root_only`.
  const { client, thread, model } = await aSession({
    lines: [serverLine('shared', counter), serverLine('own', { ...counter, root_only: true })],
    thread: { config: delegationConfig(1) },
  })
  model.script(call('spawn_agent', { task_name: 'a', display_name: 'A', message: 'Child task.' }, 'collaboration'))
  await thread.run('Delegate.')
  // Waits for the turn of the other thread, since the sub-agent may still be at work when the
  // root's turn ends.
  await client.next('turn/completed', ({ threadId }) => threadId !== thread.id)
  // Tells the threads apart by their first user text, and takes the tools of the first request
  // that matches.
  const toolsWhenTold = (text: string) =>
    model.requests
      .filter(request => textsOf(request, 'user')[0]?.includes(text))
      .map(request => mcpToolsOf(toolNamesOf(request)))[0]
  expect(toolsWhenTold('Delegate.')).toEqual(['mcp__shared__count', 'mcp__own__count'])
  expect(toolsWhenTold('Child task.')).toEqual(['mcp__shared__count'])
})

test('names that a model service would refuse become plain, short and still distinct', () => {
  // 37 characters, so `mcp__`, the server and `__` take 44 of the 64, and `a_b` still fits
  // unchanged.
  const cloud = `virelo_cloud_${'a'.repeat(24)}`
  // The first three all read `a_b` once plain, and the two Chinese names both become `__`. The
  // long ones end in the same 49 characters after the cut. Only the digest can keep them apart.
  const tools = ['a.b', 'a/b', 'a_b', '序列', '比对', `first_${'x'.repeat(70)}`, `second_${'x'.repeat(70)}`]
  const names = tools.map(tool => modelNameOf(cloud, tool))
  // 5 characters of `mcp__` and at most 59 more make the limit of 64.
  for (const name of names) expect(name).toMatch(/^mcp__[\w-]{1,59}$/)
  expect(new Set(names).size).toBe(tools.length)
})
