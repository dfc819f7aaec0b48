/*
 * Drives the command tools through a real runtime session with a scripted model. The tests compare
 * what the model is told, what the client receives and which processes are left. Long-running work
 * is played by sleepers, whose processes can be counted from outside, so a leftover child is
 * noticed even when no terminal lists it. Conditions that take time are polled, not assumed.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { aSession, call, TestThread } from '../../tests/support/runtime/index.ts'
import { callTool, fullAccess, patiently, projectOnly, runCommand } from '../tools/tool-calls.fixture.ts'
import { aSleeper } from './sleeper.fixture.ts'

type Session = Awaited<ReturnType<typeof aSession>>

/**
 * Asks as a client would, and so shows what is running, not what the model could still read.
 */
const listed = async ({ client, thread }: Session) =>
  (await client.request('thread/backgroundTerminals/list', { threadId: thread.id, limit: 100 })).data

// Covers a relative folder with a Chinese name, both output streams in one text, and a non-zero
// exit code, which makes the item 'failed'.
test('a command streams its output and is stored with its exit code', async () => {
  const session = await aSession()
  const { client, thread, folder } = session
  await mkdir(join(folder, '数据'))
  const command = 'basename "$PWD"; echo failed >&2; exit 3'

  expect(await callTool(session, 'run_command', { command, cwd: '数据' })).toBe('Exit code: 3\n\n数据\nfailed\n')
  const deltas = client.all('item/commandExecution/outputDelta')
  // The deltas are joined because output may arrive in pieces of any size.
  expect(deltas.map(({ delta }) => delta).join('')).toBe('数据\nfailed\n')
  expect(await thread.items('commandExecution')).toMatchObject([
    { command, cwd: join(folder, '数据'), aggregatedOutput: '数据\nfailed\n', exitCode: 3, status: 'failed' },
  ])
})

// `env` prints the whole environment, so the last check covers each variable and not just a likely
// one. The PATH check shows that the science folder keeps its place at the front.
test('a command gets the science environment and the search program, and not the key of the model', async () => {
  const session = await aSession({ env: { CONDA_PREFIX: '/science', PATH: '/science/bin:/usr/bin:/bin' } })
  const seen = await runCommand(session, 'env; rg --version', fullAccess)
  expect(seen).toContain('CONDA_PREFIX=/science\n')
  expect(seen).toContain('PATH=/science/bin:')
  expect(seen).toContain('ripgrep')
  expect(seen).not.toContain('test-key')
})

// The three rows fail at different stages: in the argument schema, at the folder check and in the
// search for the terminal.
test.each([
  ['run_command', { cwd: '.' }, 'Invalid arguments'],
  ['run_command', { command: 'ls', cwd: 'missing' }, 'There is no folder'],
  ['continue_command', { process_id: 'p9' }, 'There is no command'],
])('%s with %j tells the model what is wrong', async (name, input, message) => {
  expect(await callTool(await aSession(), name, input)).toContain(message)
})

// Both permissions are tried because they build the command line differently: one wraps it for the
// sandbox, the other starts the shell directly.
describe.each([
  ['in the sandbox', projectOnly],
  ['with full access', fullAccess],
])('%s', (_, permissions) => {
  // A wait of 0 returns while `read` still blocks, so the terminal has to survive into the next
  // turn. The pattern's `s` flag lets `.*` cross lines, as a terminal may echo the typed name
  // before the greeting. Once the ending is told, the list is empty.
  test('a terminal outlives its turn, takes input and tells its end', async () => {
    const session = await aSession()
    const start = { command: 'read -r name; echo "hello $name"', tty: true, wait_ms: 0 }
    expect(await callTool(session, 'run_command', start, permissions)).toContain('Still running as process_id "p1"')
    expect(await listed(session)).toEqual([{ processId: 'p1' }])

    const typed = { process_id: 'p1', input: '细胞\n', wait_ms: 60_000 }
    expect(await callTool(session, 'continue_command', typed, permissions)).toMatch(/^Exit code: 0\n.*hello 细胞\n$/s)
    expect(await listed(session)).toEqual([])
  })

  test('Ctrl-C reaches the program in a terminal, which may go on', async () => {
    const session = await aSession()
    // The file is made after the trap is set, so its appearance proves that the shell is ready for
    // Ctrl-C. Exit code 5 can then only come from the trap.
    const command = 'trap "echo caught; exit 5" INT; touch ready; while :; do sleep 0.05; done'
    await callTool(session, 'run_command', { command, tty: true, wait_ms: 0 }, permissions)
    await expect.poll(() => readFile(join(session.folder, 'ready'), 'utf8'), patiently).toBe('')
    const typed = { process_id: 'p1', input: '\u0003', wait_ms: 60_000 }
    expect(await callTool(session, 'continue_command', typed, permissions)).toMatch(/^Exit code: 5\n.*caught/s)
  })

  test.each<[string, (session: Session, turnId: string) => Promise<unknown>]>([
    ['interrupted', ({ client, thread }, turnId) => client.request('turn/interrupt', { threadId: thread.id, turnId })],
    ['stopped', ({ client }) => client.stop()],
    ['killed', ({ client }) => client.kill()],
    ['killed with its group', async ({ client }) => process.kill(-client.pid, 'SIGKILL')],
  ])('the children of a command are gone once the runtime is %s', async (_, end) => {
    const session = await aSession()
    const sleeper = aSleeper()
    // Starts two sleepers that are hard to end. The first is detached into a session of its own.
    // The second inherits the ignored TERM signal, so a polite request won't stop it. The closing
    // `:` keeps the sleeper from being the shell's last command.
    const command = `(setsid nohup ${sleeper.command} &); trap "" TERM; ${sleeper.command}; :`
    // The long wait keeps the call, and with it the turn, open while the test ends things.
    session.model.script(call('run_command', { command, wait_ms: 600_000 }))
    const turnId = await session.thread.send('Compute.', permissions)
    await expect.poll(sleeper.count, patiently).toBe(2)

    await end(session, turnId)
    await expect.poll(sleeper.count, patiently).toBe(0)
  })
})

test('an interrupted command keeps what it had printed', async () => {
  const { client, model, thread } = await aSession()
  model.script(call('run_command', { command: 'echo half; sleep 600', wait_ms: 600_000 }))
  const turnId = await thread.send('Compute.')
  // Waiting for the first output makes sure that "half" was printed before the interrupt;
  // otherwise the stored item might be empty.
  await client.next('item/commandExecution/outputDelta')
  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  expect((await thread.end()).status).toBe('interrupted')
  expect(await thread.items('commandExecution')).toMatchObject([{ status: 'interrupted', aggregatedOutput: 'half\n' }])
})

// The command was started without tty, so input is refused while it runs. After it ends it leaves
// the client's list, yet the model can still fetch its output and exit code.
test('what a job printed and how it ended waits for a later turn', async () => {
  const session = await aSession()
  await callTool(session, 'run_command', { command: 'until test -e go; do sleep 0.02; done; echo 42', wait_ms: 0 })
  expect(await callTool(session, 'continue_command', { process_id: 'p1', input: 'x' })).toContain('takes no input')
  await writeFile(join(session.folder, 'go'), '')
  await expect.poll(() => listed(session), patiently).toEqual([])
  expect(await callTool(session, 'continue_command', { process_id: 'p1' })).toBe('Exit code: 0\n\n42\n')
})

test('terminals are listed in pages and ended one by one or all at once, each thread on its own', async () => {
  const session = await aSession()
  const { client, thread, folder } = session
  const threadId = thread.id
  const other = { ...session, thread: await TestThread.start(client, { cwd: folder }) }
  const own = aSleeper()
  const foreign = aSleeper()
  for (let count = 0; count < 3; count++) await callTool(session, 'run_command', { command: own.command, wait_ms: 0 })
  // This command ends at once but leaves a detached sleeper behind. It makes the fourth process of
  // the thread, with no running terminal to show for it.
  await runCommand(session, `(setsid ${own.command} &>/dev/null &)`, fullAccess)
  await callTool(other, 'run_command', { command: foreign.command, wait_ms: 0 })
  await expect.poll(() => [own.count(), foreign.count()], patiently).toEqual([4, 1])

  const first = await client.request('thread/backgroundTerminals/list', { threadId, limit: 2 })
  const rest = await client.request('thread/backgroundTerminals/list', { threadId, limit: 2, cursor: first.nextCursor })
  expect(first.data.length).toBe(2)
  expect(rest).toEqual({ data: [{ processId: 'p3' }], nextCursor: null })

  // The other thread shares the runtime but can't reach p1, which belongs to the first.
  expect(await callTool(other, 'stop_command', { process_id: 'p1' })).toContain('There is no command')
  expect(await callTool(session, 'stop_command', { process_id: 'p1' })).toContain('Stopped')
  await client.request('thread/backgroundTerminals/terminate', { threadId, processId: 'p2' })
  expect(await listed(session)).toEqual([{ processId: 'p3' }])
  // With p1 and p2 gone, the sleeper of p3 and the detached one remain.
  expect(own.count()).toBe(2)

  await client.request('thread/backgroundTerminals/clean', { threadId })
  expect(await listed(session)).toEqual([])
  // Cleaning also takes the detached sleeper, whose command ended long before, and leaves the
  // other thread's command alone.
  expect(own.count()).toBe(0)
  expect(foreign.count()).toBe(1)
})

test('a thread that is not loaded has no terminals, and says so without an error', async () => {
  const session = await aSession()
  // The second runtime never loaded the thread, so it must answer with an empty list and not with
  // an error.
  expect(await listed({ ...session, client: await session.startRuntime() })).toEqual([])
})

test('a command that prints without end is stopped, and the memory stays bounded', async () => {
  const session = await aSession()
  // VmHWM is the peak resident memory that Linux reports in kB, so dividing by 1024 gives MiB. A
  // peak never falls, which means that even a brief rise is caught.
  const peakMiB = async () =>
    Number((await readFile(`/proc/${session.client.pid}/status`, 'utf8')).match(/VmHWM:\s*(\d+)/)?.[1]) / 1024
  // Runs a small command first, so that the cost of starting one at all is in the baseline.
  await runCommand(session, 'true')
  const before = await peakMiB()

  const told = await runCommand(session, 'yes ACGT')
  expect(told).toMatch(/^Stopped, because it printed more than 256 MiB/)
  expect(told?.length).toBeLessThan(11_000)
  // The command prints over 256 MiB but the peak may grow by less than 128, so keeping the whole
  // output in memory would fail here.
  expect((await peakMiB()) - before).toBeLessThan(128)
  // Skips the item of the warm-up command.
  const [, item] = await session.thread.items('commandExecution')
  expect(item?.status).toBe('failed')
  expect(item?.aggregatedOutput.length).toBeLessThanOrEqual(200_000)
})
