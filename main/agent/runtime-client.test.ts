/*
 * Runs the client against real child processes: each test supplies a few lines of script that
 * decide how a small Node program answers. The handshake takes id 1, so the first request of a
 * test has id 2 and the next has id 3, which several scripts rely on. The tables at the end need
 * no process; they check how error texts are read and when a message counts as not taken.
 */
import { chmod, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { invalidInput } from '../../common/errors/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { RuntimeClient } from './runtime-client.ts'
import { RuntimeRpcError, RuntimeTransportError, wasNotSubmitted } from './runtime-errors.ts'

/** A runtime that answers the handshake, and runs `onLine` for every other line. */
async function aClient(onLine: string, launch = {}) {
  const home = await temporaryFolder()
  const binary = join(home, 'runtime.cjs')
  const program = `#!${process.execPath}
    const out = text => process.stdout.write(text)
    const say = message => out(JSON.stringify(message) + '\\n')
    require('readline').createInterface({ input: process.stdin }).on('line', line => {
      const message = JSON.parse(line), { id, method } = message
      if (method === 'initialize') say({ id, result: {} })
      else if (method !== 'initialized') { ${onLine} }
    })`
  // The script is launched directly as the binary, so it needs both the first line that names Node
  // and the permission to execute.
  await writeFile(binary, program)
  await chmod(binary, 0o700)
  const client = new RuntimeClient({ binary, home, cwd: home, ...launch }, '1.0.0')
  // Registered before the start, so that a process whose handshake fails is stopped as well.
  onTestFinished(() => client.stop())
  await client.start()
  return { client, home, ask: (timeoutMs?: number) => client.request('thread/list', {}, timeoutMs) }
}

test('a message arrives whole however its line is cut', async () => {
  // The blank line must be skipped. The last five bytes are the line break, the brace, the quote
  // and two of the three bytes of 粒, so the cut falls inside a character and not just inside a
  // line.
  const { client, ask } = await aClient(`
    const bytes = Buffer.from(' \\r\\n{"method":"note"}\\n' + JSON.stringify({ id, result: '质粒' }) + '\\n')
    out(bytes.subarray(0, -5)); setTimeout(() => out(bytes.subarray(-5)), 5)`)
  const heard = vi.fn()
  client.events.on('notification', heard)
  expect(await ask()).toBe('质粒')
  expect(heard).toHaveBeenCalledExactlyOnceWith({ method: 'note', params: {} })
})

test.each([
  [`out('[]\\n')`, 'RUNTIME_PROTOCOL_ERROR'],
  [`out('x'.repeat(9 * 1024 * 1024))`, 'RUNTIME_MESSAGE_LIMIT'],
  ['process.exit(3)', 'RUNTIME_DISCONNECTED'],
])('a runtime that does %s ends the connection with %s', async (misdeed, code) => {
  const { client, ask } = await aClient(misdeed)
  const disconnected = vi.fn()
  client.events.on('disconnected', disconnected)
  // The first request was already written when the connection broke, so it carries the cause. The
  // second finds the connection closed and fails before anything is written.
  await expect(ask()).rejects.toMatchObject({ code, request: { stage: 'written' } })
  await expect(ask()).rejects.toMatchObject({ code: 'RUNTIME_DISCONNECTED', request: { stage: 'prepared' } })
  await client.stop()
  // The explicit stop tries to disconnect once more, which must not raise the event again.
  expect(disconnected).toHaveBeenCalledOnce()
})

test('an answer that comes too late is given to nobody', async () => {
  // Request 2 gets no answer within its 1 ms. Request 3 makes the script answer 2 first and then
  // 3, so the late answer arrives while another request is waiting.
  const { ask } = await aClient(`if (id === 3) { say({ id: 2, result: 'late' }); say({ id, result: 'own' }) }`)
  await expect(ask(1)).rejects.toMatchObject({ code: 'RUNTIME_TIMEOUT' })
  expect(await ask()).toBe('own')
})

test('a request of the runtime is answered once, and refused when nobody listens', async () => {
  // The script answers request 2 by asking `for-2` in return. The client's reply has no method, so
  // the script cuts off the four characters of `for-` and returns the whole reply as the result of
  // request 2.
  const { client, ask } = await aClient(
    `if (method) say({ id: 'for-' + id, method: 'ask' }); else say({ id: Number(id.slice(4)), result: message })`,
  )
  expect(await ask()).toMatchObject({ error: { code: -32601 } })
  client.events.on('request', ({ id }) => client.respond(id, 'yes'))
  expect(await ask()).toEqual({ id: 'for-3', result: 'yes' })
  expect(() => client.respond('for-3', 'again')).toThrow('already answered')
})

test('the runtime gets only the variables that are meant for it, and both lists of retired tools', async () => {
  vi.stubEnv('VIRELO_MODEL_KEY', 'secret')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The script returns its own environment, so the test sees what really reached the child
  // process.
  const { ask } = await aClient('say({ id, result: process.env })', { retiredTools: ['browser_tabs'] })
  const env = await ask()
  expect(env).not.toHaveProperty('VIRELO_MODEL_KEY')
  expect(env).toMatchObject({ VIRELO_RETIRED_DYNAMIC_TOOLS: '["vrd_cloud_drive_reference","browser_tabs"]' })
})

test('a stop also ends a runtime that ignores the polite signal, and what it has started', async () => {
  // The interval keeps the script alive after its input closes. The shell ignores TERM, and
  // `sleep` inherits that through `exec`, so neither process goes before the forced kill. The pid
  // is written before the answer, so the file exists once `ask` returns.
  const { client, home, ask } = await aClient(`
    process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)
    const child = require('child_process').spawn('sh', ['-c', 'trap "" TERM; exec sleep 60'], { stdio: 'ignore' })
    require('fs').writeFileSync('pid', String(child.pid)); say({ id })`)
  await ask()
  const pid = Number(await readFile(join(home, 'pid'), 'utf8'))
  await client.stop()
  // A process that is gone has no such file, and one that is dead but not yet reaped has an empty
  // command line. Both read as an empty string.
  expect(await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).toBe('')
})

/**
 * Has the 36 characters, hex digits and hyphens, that the error patterns ask for.
 */
const threadId = '0198c1de-0000-7000-8000-000000000001'

// The patterns cover the whole text, so a trailing full stop is enough to find no id. The code
// counts too: the same words under -32603 mean nothing.
test.each([
  [-32600, `thread not found: ${threadId}`, { unloadedThreadId: threadId, missingRolloutThreadId: undefined }],
  [-32600, `thread not found: ${threadId}.`, { unloadedThreadId: undefined }],
  [-32603, `thread not found: ${threadId}`, { unloadedThreadId: undefined }],
  [-32600, `no rollout found for thread id ${threadId}`, { missingRolloutThreadId: threadId }],
  [
    -32600,
    `invalid paginated history lineage for ${threadId}: missing source rollout`,
    { missingHistorySourceThreadId: threadId },
  ],
  [-32600, 'Invalid request: unknown variant `turn/recover`, expected…', { unsupportedRecoveryProtocol: true }],
])('the error %d "%s" is read as %j', (code, message, flags) => {
  const error = new RuntimeRpcError(code, message)
  for (const [flag, value] of Object.entries(flags)) expect(Reflect.get(error, flag)).toBe(value)
})

// Proof is needed to send again, so doubt counts as taken. A written `thread/start` is proof all
// the same, because that method carries no message.
test.each([
  ['our own refusal', invalidInput('不行。'), true],
  ['the runtime’s refusal', new RuntimeRpcError(-32600), true],
  ['an unknown outcome', new RuntimeRpcError(-32080), false],
  [
    'a break before the line left',
    new RuntimeTransportError('RUNTIME_DISCONNECTED', '', { method: 'turn/start', stage: 'prepared' }),
    true,
  ],
  [
    'a break after the line left',
    new RuntimeTransportError('RUNTIME_TIMEOUT', '', { method: 'turn/steer', stage: 'written' }),
    false,
  ],
  [
    'a break in an earlier request',
    new RuntimeTransportError('RUNTIME_TIMEOUT', '', { method: 'thread/start', stage: 'written' }),
    true,
  ],
  ['any other failure', new Error('?'), false],
])('whether %s proves that a message was not taken', (_, error, isProof) => {
  expect(wasNotSubmitted(error)).toBe(isProof)
})
