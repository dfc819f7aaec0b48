/*
 * Runs the check against real processes: the runtime in `resources/runtime`, or a small folder
 * whose entry program is a shell script. `homes` gets an element for each client that is created,
 * so it tells both whether a runtime was about to be started and which folder has to be gone
 * afterwards.
 */
import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { initialRuntimeStatus } from '../../../common/runtime-status.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { RuntimeClient } from '../../agent/index.ts'
import { RuntimeCheck } from './runtime-check.ts'
import type { RuntimeTarget } from './runtime-distribution.ts'
import { aRuntimeFolder } from './runtime-folder.fixture.ts'

async function aCheck(target: RuntimeTarget) {
  const folder = await temporaryFolder()
  const state = { runtimeStatus: initialRuntimeStatus }
  const homes: string[] = []
  const createClient = (binary: string, home: string) => {
    homes.push(home)
    return new RuntimeClient({ binary, home, cwd: home }, '0.1.0')
  }
  return { state, homes, check: new RuntimeCheck({ target, state, home: join(folder, 'home'), createClient }) }
}

test('the runtime that ships passes, one check at a time, and leaves nothing behind', async () => {
  const { platform, arch } = process
  const { check, homes } = await aCheck({ folder: resolve('resources/runtime'), platform, arch })

  // The first call marks the check as running before it first waits, so the second, made in the
  // same turn, is refused.
  const [first, second] = await Promise.allSettled([check.run(), check.run()])

  expect(first).toMatchObject({
    value: { verified: true, message: '真实 App Server 握手与空历史查询通过；未调用模型。' },
  })
  expect(second).toMatchObject({ reason: { code: 'BUSY' } })
  // One element, because the refused call never created a client.
  expect(homes.map(existsSync)).toEqual([false])
  expect(await check.run()).toMatchObject({ verified: true })
})

test('a runtime that fails verification is never started', async () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const target = await aRuntimeFolder()
  // The manifest still lists this file, so the comparison of the two lists fails.
  await rm(join(target.folder, 'LICENSE'))
  const { check, homes } = await aCheck(target)

  expect(await check.run()).toMatchObject({ verified: false })
  expect(homes).toEqual([])
})

// Each program fails at another point: it can't be started, exits after one line of input, writes
// JSON that is no message, writes nine million bytes without a line break, or answers request 1
// with an error. The closing `cat` keeps a process alive until its input ends, so that its output
// is what fails and not its exit.
test.each([
  ['RUNTIME_START_FAILED', '#!/no/such/interpreter'],
  ['RUNTIME_DISCONNECTED', '#!/bin/sh\nread line; exit 3'],
  ['RUNTIME_PROTOCOL_ERROR', '#!/bin/sh\necho "[]"; cat >/dev/null'],
  ['RUNTIME_MESSAGE_LIMIT', '#!/bin/sh\nhead -c 9000000 /dev/zero; cat >/dev/null'],
  ['RUNTIME_REQUEST_FAILED', `#!/bin/sh\necho '{"id":1,"error":{"code":-32603}}'; cat >/dev/null`],
])('%s fails the check, and the files stay verified', async (runtimeCode, program) => {
  const { check, state, homes } = await aCheck(await aRuntimeFolder(program))

  await expect(check.run()).rejects.toMatchObject({ runtimeCode })

  // The status is stored before the runtime starts, and its message is replaced only after an
  // answer.
  expect(state.runtimeStatus).toMatchObject({ verified: true, message: '运行时及辅助程序完整性检查通过。' })
  expect(homes.map(existsSync)).toEqual([false])
})

test('a stop ends a runtime that hangs, with a child that ignores the polite signal', async () => {
  // An ignored signal stays ignored across `exec`, so the `sleep` ignores TERM as well and keeps
  // the process number written to `child`. That file lands in the home, which is the client's
  // working directory.
  const program = `#!/bin/sh\nsh -c 'trap "" TERM; echo $$ >child; exec sleep 600' >/dev/null 2>&1 &\nwait`
  const { check, homes } = await aCheck(await aRuntimeFolder(program))
  // Caught at once, so that a rejection during the wait below is not unhandled.
  const outcome = check.run().catch(error => error)
  const childId = () => readFile(join(homes[0] ?? '', 'child'), 'utf8').catch(() => '')
  const child = (await vi.waitUntil(childId, { timeout: 20_000 })).trim()

  await check.stop()

  expect(await outcome).toMatchObject({ code: 'CANCELLED' })
  // A process that nobody has reaped yet keeps its number, but has no command line.
  await expect.poll(() => readFile(`/proc/${child}/cmdline`, 'utf8').catch(() => '')).toBe('')
})
