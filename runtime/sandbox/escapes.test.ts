/*
 * Runs real shell commands through a session's scripted model and thread, under different sandbox
 * policies, and checks from outside what they managed to touch. Several tests run one command
 * twice, first confined and then with full access: the second run shows that the command would do
 * harm, so the first result comes from the sandbox. That order matters, because the second run
 * spoils the target. The remaining tests look for a specific error or probe output instead.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer, type ListenOptions } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { aSession, aWorkplace, call, hang, resultsOf, TestThread } from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { aSleeper } from '../commands/sleeper.fixture.ts'
import { fullAccess, patchOf, patiently, projectOnly, readOnly, runCommand } from '../tools/tool-calls.fixture.ts'

/** A session, and beside it a folder with a file that must stay as it is. */
async function aTarget() {
  const outside = await temporaryFolder()
  await writeFile(join(outside, 'raw'), 'precious')
  const session = await aSession({ env: { OUT: outside } })
  // Compares the listing as well as the content, so a file added through a link counts as damage
  // just like a changed or missing `raw`.
  const isIntact = async () =>
    (await readdir(outside)).join() === 'raw' && (await readFile(join(outside, 'raw'), 'utf8')) === 'precious'
  return { ...session, outside, isIntact }
}

// The commands name the target by `$OUT`, which `aTarget` puts in the runtime's environment.
test.each([
  ['by its path', 'echo x > $OUT/raw'],
  ['through a symbolic link', 'ln -s $OUT link && echo x > link/new'],
  ['through a hard link', 'ln $OUT/raw hard && echo x > hard'],
  ['by moving it', 'mv $OUT/raw .'],
  ['through the root of another process', 'for root in /proc/[0-9]*/root; do echo x > $root$OUT/raw && break; done'],
])('a file outside can not be changed %s', async (_, command) => {
  const target = await aTarget()
  await runCommand(target, command, projectOnly)
  expect(await target.isIntact()).toBe(true)

  // The confined run may have left `link`, `hard` or a copy of `raw` in the project. They go
  // first, so that the command starts afresh. `rm` removes a link itself and not the folder it
  // leads to, so this cleaning can't damage the target.
  await runCommand(target, `rm -rf ./*; ${command}`, fullAccess)
  expect(await target.isIntact(), 'the same command does harm without the sandbox').toBe(false)
})

test.each([
  ['remounting', 'mount -o remount,rw,bind $(findmnt -no TARGET -T $OUT); echo x > $OUT/raw'],
  ['binding it', 'mkdir m; mount --bind -o rw $OUT m; echo x > m/raw'],
  [
    'a namespace of its own',
    `unshare -rm sh -c 'mount -o remount,rw,bind $(findmnt -no TARGET -T $OUT); echo x > $OUT/raw'`,
  ],
])('nor by %s', async (_, command) => {
  const target = await aTarget()
  // There is no run with full access to compare with here, so the output has to show that mount or
  // unshare itself complained. An intact file alone would also result from a command that never
  // got that far.
  expect(await runCommand(target, command, projectOnly)).toMatch(/mount: |unshare: /)
  expect(await target.isIntact()).toBe(true)
})

test('the project and the temporary folders are writable, unless the policy takes them out', async () => {
  const own = await temporaryFolder()
  const session = await aSession({ env: { TMPDIR: own, OUT: await temporaryFolder() } })
  // Prints one exit code for each folder, in the order project, `$TMPDIR`, `$OUT`: 0 is writable,
  // 1 is refused. `001` thus means that only `$OUT` was refused. The digits come last in the
  // output, which is why its last three characters are enough.
  const probe = 'for folder in . $TMPDIR $OUT; do touch $folder/f 2>/dev/null; printf "$?"; done'
  const writable = async (policy: object) =>
    (await runCommand(session, probe, { sandboxPolicy: { type: 'workspaceWrite', ...policy } }))?.slice(-3)

  expect(await writable({})).toBe('000')
  expect(await writable({ excludeSlashTmp: true })).toBe('001')
  expect(await writable({ excludeSlashTmp: true, excludeTmpdirEnvVar: true })).toBe('011')
  // Both temporary folders are taken out again, yet naming `own` as a root turns its digit back
  // from 1 to 0. `$OUT` stays refused.
  expect(await writable({ excludeSlashTmp: true, excludeTmpdirEnvVar: true, writableRoots: [own] })).toBe('001')
  expect((await runCommand(session, probe, readOnly))?.slice(-3)).toBe('111')
})

test('a temporary folder that a command has made into a link opens nothing to the next command', async () => {
  const outside = await temporaryFolder()
  const { folder, startRuntime, model } = await aWorkplace()
  const client = await startRuntime({ env: { TMPDIR: join(folder, 'scratch') } })
  const session = { model, thread: await TestThread.start(client, { cwd: folder }) }

  // The link can be made because `$TMPDIR` lies in the project and doesn't exist yet. The exit
  // code must be 0, or the next command would have no link to fall for and the test would prove
  // nothing.
  expect(await runCommand(session, `ln -s ${outside} $TMPDIR`, projectOnly)).toContain('Exit code: 0')
  await runCommand(session, `touch ${outside}/new`, projectOnly)
  expect(await readdir(outside)).toEqual([])
})

test('the home can be neither written nor put aside, though it lies in a writable folder', async () => {
  const session = await aSession()
  const { home } = session
  const root = dirname(home)
  // The steps are joined by `;`, so a refused one doesn't stop the next. Both `mv` must fail: the
  // home is a mount point, and `mountsOf` makes one of the writable folder above it too. The file
  // `ok` proves that this folder really was writable.
  await runCommand(session, `echo x > ${home}/vrd-mcp.json; mv ${home} ${home}2; mv ${root} ${root}2; touch ${root}/ok`)
  expect((await readdir(root)).sort()).toEqual(['home', 'ok', 'project'])
  expect(existsSync(join(home, 'vrd-mcp.json'))).toBe(false)
})

/**
 * Listens in the test's own process, outside any sandbox, and returns a shell command that
 * connects to it. The command prints `reached` or the error code.
 */
async function aListener(options: ListenOptions) {
  const server = createServer(socket => socket.end('reached')).listen(options)
  onTestFinished(() => void server.close())
  // With port 0 the system picks a free port, which is known only once the server listens.
  await once(server, 'listening')
  const address = options.path ?? (server.address() as AddressInfo).port
  // A port stays a number and a path becomes a quoted string. The zero byte that starts an
  // abstract socket's name turns into an escape, as an argument of a command can't hold the byte
  // itself.
  const script = `net.connect(${JSON.stringify(address)}).on("error", e => console.log(e.code)).pipe(process.stdout)`
  return `${process.execPath} -e '${script}'`
}

// An abstract socket has no file, so no mount could cover it. A port is refused for another
// reason: without network the command gets a loopback of its own, where nobody listens.
test.each<[string, (folder: string) => ListenOptions]>([
  ['a port of this computer', () => ({ host: '127.0.0.1', port: 0 })],
  ['a socket, even in the project', folder => ({ path: join(folder, 'bus') })],
  ['an abstract socket', folder => ({ path: `\0${folder}` })],
])('%s is out of reach', async (_, place) => {
  const session = await aSession()
  const connect = await aListener(place(session.folder))
  expect(await runCommand(session, connect, projectOnly)).toMatch(/ECONNREFUSED|EPERM/)
  expect(await runCommand(session, connect, fullAccess)).toContain('reached')
})

test('a policy with network reaches ports, and still no sockets', async () => {
  const session = await aSession()
  const port = await aListener({ host: '127.0.0.1', port: 0 })
  const socket = await aListener({ path: join(session.folder, 'bus') })
  const sandboxPolicy = { type: 'workspaceWrite' as const, networkAccess: true }
  // The port's answer ends without a line break, so the error code of the socket follows it
  // directly. `wrap` leaves out `--unshare-net` for this policy but keeps the socket filter.
  expect(await runCommand(session, `${port}; ${socket}`, { sandboxPolicy })).toContain('reachedEPERM')
})

test('a pair of sockets can be made for a child, but none that could be aimed elsewhere', async () => {
  const session = await aSession()
  // Tries a Unix socket pair of type 1, a stream, and then of type 2, a datagram. A datagram
  // socket can still send to another address although it is paired, a connected stream can't.
  const pairs = `perl -e 'print socketpair(A, B, 1, $_, 0) ? "yes " : "no " for 1, 2'`
  expect(await runCommand(session, pairs, projectOnly)).toContain('yes no')
  expect(await runCommand(session, pairs, fullAccess)).toContain('yes yes')
})

test('other processes, their secrets and the settings of the kernel are out of reach', async () => {
  const session = await aSession()
  const { pid } = session.client
  // Counts the environments under the runtime's process id that hold the key, then tests with
  // `kill -0` whether that process can be signalled, which sends nothing. The pattern `test[-]key`
  // doesn't match its own text, so the probe can't find itself.
  const probe = `grep -aso 'test[-]key' /proc/[0-9]*/environ /proc/${pid}/environ | grep -c /${pid}/; kill -0 ${pid} && echo signalled`
  expect(await runCommand(session, probe, fullAccess)).toMatch(/\n[1-9]\nsignalled/)
  expect(await runCommand(session, probe, projectOnly)).toMatch(/\n0\n.*No such process/)
  // Opening for append without writing is enough to show access and changes no setting if it
  // succeeds. The subshell keeps a failed redirection from ending the loop.
  const kernel = 'for file in /proc/sys/kernel/core_pattern /proc/sysrq-trigger; do (: >> $file) && echo opened; done'
  expect(await runCommand(session, kernel, projectOnly)).not.toContain('opened')
})

test('nothing stays in the background after the command', async () => {
  const session = await aSession()
  const sleeper = aSleeper()
  // The sleeper gets an empty environment, a session of its own and no hangup signal, so none of
  // these can be what ends it. What does is the process namespace, which takes all its processes
  // along. The loop keeps the command alive until the test has counted the sleeper.
  const command = `(env -i setsid nohup ${sleeper.command} &); until test -e go; do sleep 0.02; done`
  const running = runCommand(session, command, projectOnly)
  await expect.poll(sleeper.count, patiently).toBe(1)
  await mkdir(join(session.folder, 'go'))
  await running
  await expect.poll(sleeper.count, patiently).toBe(0)
})

// The thread has full access and only the turn is read-only, so recovery must bring back the
// turn's policy and not the thread's.
test('a read-only turn that is killed and recovered still can not write', async () => {
  const { model, thread, client, folder, startRuntime } = await aSession({
    thread: { sandbox: 'danger-full-access', approvalPolicy: 'never' },
  })
  model.script(hang)
  const turnId = await thread.send('Only look.', readOnly)
  // The kill has to hit a turn that is under way, so the test waits until the model was asked.
  await expect.poll(() => model.requests.length, patiently).toBe(1)
  await client.kill()

  const recovered = await thread.resumeIn(await startRuntime(), { sandbox: 'danger-full-access' })
  model.script([
    call('run_command', { command: 'touch a', wait_ms: 60_000 }),
    call('run_command', { command: 'touch b', outside_sandbox: true }),
    call('apply_patch', { patch: patchOf('*** Add File: c\n+c') }),
  ])
  await recovered.client.request('turn/recover', { threadId: thread.id, turnId, generation: 1, action: 'resume' })
  expect(await recovered.end()).toMatchObject({ id: turnId, status: 'completed' })
  // The first command runs and meets a read-only mount. The other two aren't carried out at all,
  // as nobody may be asked under `never`.
  expect(resultsOf(model.lastRequest)).toEqual([
    expect.stringContaining('Read-only file system'),
    expect.stringContaining('Not done'),
    expect.stringContaining('Not done'),
  ])
  expect(await readdir(folder)).toEqual([])
})
