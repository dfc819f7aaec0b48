// The example, as a process of its own.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { processesNaming } from '../../tests/support/machine/processes.ts'
import { bundleProgram } from '../../tests/support/machine/programs.ts'
import { startVirtualDesktop, type VirtualDesktop } from '../../tests/support/machine/virtual-desktop.ts'
import { attachToChromium, writeChromiumWithPort } from '../../tests/support/window/driven-chromium.ts'
import { press } from './running-shell.fixture.ts'
import { eventually } from './waiting.fixture.ts'

let program: string
let desktop: VirtualDesktop
let folder: string
let chromium: string

beforeAll(async () => {
  program = await bundleProgram('shell/example/main.ts')
  desktop = await startVirtualDesktop()
  folder = await mkdtemp(join(tmpdir(), 'shell-'))
  chromium = await writeChromiumWithPort(folder)
})
afterAll(async () => {
  await desktop.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/**
 * Each call is a launch of its own on the same folder. The folder stands in the arguments, and the
 * tests find what is still alive by it.
 */
function start() {
  const env = { ...desktop.env, VIRELO_CHROMIUM: chromium }
  const child = spawn(process.execPath, [program, folder], { env, stdio: ['ignore', 'pipe', 'ignore'] })
  let output = ''
  child.stdout.on('data', text => {
    output += text
  })
  // A relaunched process writes to the same pipe.
  const pids = () => [...output.matchAll(/process (\d+)\n/g)].map(match => Number(match[1]))
  // The count starts at one, and the wait goes on until that many numbers are printed: after
  // "process 41" and "process 57", running(2) gives 57. The pattern asks for the line's end, so a
  // number cut between two chunks isn't read short.
  const running = (count = 1) => eventually(() => pids()[count - 1] ?? expect.unreachable('It doesn’t run yet'))
  onTestFinished(async () => {
    for (const running of await processesNaming(folder)) running.kill()
  })
  // The exit is listened for from the start, so one that comes before a test awaits it isn't
  // missed.
  return { child, exit: once(child, 'exit'), running, pids }
}

const nothingIsLeft = () => eventually(async () => expect(await processesNaming(folder)).toEqual([]))

test('no Chromium stays behind a killed main process', async () => {
  const { child, running } = start()
  await running()
  expect((await processesNaming(folder)).length).toBeGreaterThan(3)
  // SIGKILL can't be caught, so nothing in the main process gets to clean up; Chromium has to end
  // without its help.
  child.kill('SIGKILL')
  await nothingIsLeft()
})

test('a second start only tells the first; a relaunch takes its place; a signal ends it in order', async () => {
  const first = start()
  await first.running()
  const page = (await attachToChromium(folder)).pages()[0] ?? expect.unreachable('There is no window')
  await page.getByRole('button', { name: 'Restart' }).waitFor()

  const second = start()
  expect(await second.exit).toEqual([0, null])
  // No number printed means that the second start ended without announcing itself as running.
  expect(second.pids()).toEqual([])
  await page.getByText('Started a second time').waitFor()

  await press(page, 'Restart')
  expect(await first.exit).toEqual([0, null])
  // The first child has exited by now. The relaunched process has a pid of its own, told by the
  // second line in the shared pipe.
  process.kill(await first.running(2), 'SIGTERM')
  await nothingIsLeft()
})

test('an interrupt ends it with code 0', async () => {
  const { child, exit, running } = start()
  await running()
  child.kill('SIGINT')
  // Code 0 without a signal shows that the interrupt was handled. Node's default would give null
  // and SIGINT.
  expect(await exit).toEqual([0, null])
  await nothingIsLeft()
})
