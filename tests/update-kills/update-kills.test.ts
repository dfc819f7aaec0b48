import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, readlink, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { isRunning } from '../../lib/is-running.ts'
import { quoteForShell } from '../../lib/pure/text/quote-for-shell.ts'
import { aRelease } from '../../main/updates/feed/releases.fixture.ts'
import { buildUpdateHelper } from '../../tools/build/update-helper.mjs'
import { packInstallation, unpackInstallation } from '../../tools/package/archive.mjs'
import { processesNaming } from '../support/machine/processes.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { plansIn } from '../support/samples/update-plans.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import type { KillOrder } from './doomed-helper.ts'

const oldVersion = '1.0.0'
const newVersion = '2.0.0'
let starter: string

beforeAll(async () => {
  const [standIn, helper] = await Promise.all([
    bundleProgram('tests/update-kills/stand-in.ts'),
    buildUpdateHelper(resolve(`out/programs/doomed-helper-${process.pid}`), 'tests/update-kills/doomed-helper.ts'),
  ])
  const [node, ...files] = [process.execPath, standIn, helper].map(quoteForShell)
  starter = `#!/bin/sh\nexec ${node} ${files[0]} "\${0%/*}" ${files[1]} "$@"\n`
}, 180_000)

async function anInstallation() {
  const folder = await temporaryFolder()
  const userData = join(folder, 'data')
  await mkdir(userData)
  // Vitest runs these hooks last first, so the processes end before the temporary folder is
  // removed.
  onTestFinished(endAll)

  async function endAll() {
    for (const running of await processesNaming(userData)) running.kill()
    // A kill is only a signal, so this waits until the processes are really gone.
    await expect.poll(() => processesNaming(userData)).toEqual([])
  }

  async function pack(version: string, ...moreFiles: string[]) {
    const program = join(folder, `program-${version}`)
    await mkdir(program, { recursive: true })
    for (const name of ['start', ...moreFiles]) await writeFile(join(program, name), starter, { mode: 0o755 })
    const archive = await packInstallation(program, version, folder)
    await writeFile(`${archive}.json`, JSON.stringify(aRelease(await readFile(archive), version)))
    return archive
  }
  const target = await unpackInstallation(await pack(oldVersion), folder)

  /** Each start that went as far as the user's data. */
  async function openings(): Promise<{ version: string; pid: number; phases: string[]; variables: string[] }[]> {
    // No file means that nothing has opened yet. The last line ends with a line break, and the
    // empty rest after it is dropped.
    const lines = await readFile(join(userData, 'opened'), 'utf8').catch(() => '')
    return lines.split('\n').flatMap(line => (line ? [JSON.parse(line)] : []))
  }

  /** Runs the launcher, and returns the version that is left running when all is over, if any. */
  async function press(...args: string[]): Promise<string | undefined> {
    // This replaces the whole environment, so nothing of the test runner's own leaks in. The last
    // two variables are there for the proxy test.
    const env = { PATH: process.env.PATH, XDG_CONFIG_HOME: userData, HTTPS_PROXY: 'proxy', NODE_NO_WARNINGS: '1' }
    const first = spawn(join(target, 'virelo-desktop'), args, { env, stdio: 'ignore' })
    // A process that is just being replaced by another program shows no environment, so one look isn't enough.
    let calmLooks = 0
    async function isCalm() {
      const last = (await openings()).at(-1)
      const running = await processesNaming(userData)
      // With an archive, the old version opens first and then prepares the update. It is then the
      // last one opened and perhaps the only one running, which would pass for calm. Without
      // arguments, the first process may be the one that stays, so its end isn't awaited.
      const isLeaving = args.length > 0 && isRunning(Number(first.pid))
      // No process at all counts as calm too, and `press` then returns undefined. One look that
      // finds another process sets the count back to 0.
      calmLooks = !isLeaving && running.every(({ pid }) => pid === last?.pid) ? calmLooks + 1 : 0
      return calmLooks >= 3
    }
    await vi.waitUntil(isCalm, { timeout: 50_000, interval: 20 })
    const last = (await openings()).at(-1)
    return last && isRunning(last.pid) ? last.version : undefined
  }
  return { userData, target, pack, press, openings, endAll }
}

// The turn of the link divides the cases. A kill before it leads back to 1.0.0, unless only the
// old application dies once the helper has started, as the helper then finishes alone. After it
// 2.0.0 stays, except for a broken version, which is rolled back.
test.each<KillOrder & { expected: string; broken?: true }>([
  { after: 'created', victims: ['parentPID'], expected: oldVersion },
  { after: 'created', victims: ['helperPID'], expected: oldVersion },
  { after: 'prepared', victims: ['parentPID', 'helperPID'], expected: oldVersion },
  { after: 'helper started', victims: ['parentPID'], expected: newVersion },
  { after: 'helper started', victims: ['helperPID'], expected: oldVersion },
  { after: 'replacing', victims: ['helperPID'], expected: oldVersion },
  { after: 'version moved', victims: ['helperPID'], expected: oldVersion },
  { after: 'launching', victims: ['helperPID'], expected: oldVersion },
  { after: 'version started', victims: ['helperPID'], expected: oldVersion },
  { after: 'version started', victims: ['launchedPID'], expected: oldVersion },
  { after: 'link turned', victims: ['launchedPID'], expected: newVersion },
  { after: 'link turned', victims: ['launchedPID', 'helperPID'], expected: newVersion },
  { after: 'link turned', victims: ['helperPID'], expected: newVersion },
  { after: 'confirmed', victims: ['helperPID'], expected: newVersion },
  { after: 'rolled-back', victims: ['helperPID'], expected: oldVersion, broken: true },
])('$victims killed after $after: the launcher leads to $expected', async ({ expected, broken, ...order }) => {
  const { userData, target, pack, press, openings } = await anInstallation()
  const orderFile = join(userData, 'kill-order.json')
  await writeFile(orderFile, JSON.stringify(order))

  // If the kill left nothing running, as when parent and helper both die after "prepared", a
  // second press plays the user who starts the application again.
  const running = (await press(await pack(newVersion, ...(broken ? ['broken'] : [])))) ?? (await press())

  // The helper removes the order just before it kills. If the file were still there, the step was
  // never reached and the case would prove nothing.
  expect(existsSync(orderFile)).toBe(false)
  expect(running).toBe(expected)
  expect(await readlink(join(target, 'current'))).toBe(`versions/${expected}`)
  // A start of the new version may reach the user's data only after its update is confirmed.
  for (const { version, phases } of await openings()) if (version === newVersion) expect(phases).toEqual(['confirmed'])
})

test('a launcher that is pressed again while the version is replaced does not undo the update', async () => {
  const { target, userData, pack, press } = await anInstallation()
  // The marker makes the new version sleep for a second at its start, which leaves time for the
  // second press.
  const updated = press(await pack(newVersion, 'slow'))
  const isBeingReplaced = async () => /replacing|launching/.test((await plansIn(userData))[0]?.phase ?? '')
  await vi.waitUntil(isBeingReplaced, { timeout: 50_000, interval: 2 })
  spawn(join(target, 'virelo-desktop'), { env: { PATH: process.env.PATH, XDG_CONFIG_HOME: userData }, stdio: 'ignore' })
  expect(await updated).toBe(newVersion)
})

test("the new version keeps the user's proxy, but not the rest of the environment", async () => {
  const { pack, press, openings } = await anInstallation()
  expect(await press(await pack(newVersion))).toBe(newVersion)
  const { variables } = (await openings()).at(-1) ?? {}
  expect(variables).toContain('HTTPS_PROXY')
  expect(variables).not.toContain('NODE_NO_WARNINGS')
})

test('a helper whose file is damaged does not keep the application from starting', async () => {
  const { userData, pack, press } = await anInstallation()
  // The kill leaves an unfinished update behind, so the next start has to deal with a helper that
  // is now an empty file.
  const order: KillOrder = { after: 'version moved', victims: ['helperPID'] }
  await writeFile(join(userData, 'kill-order.json'), JSON.stringify(order))
  await press(await pack(newVersion))
  const [id = ''] = await readdir(join(userData, 'update-transactions'))
  await writeFile(join(userData, 'update-transactions', id, 'vrd-update-helper.cjs'), '')

  expect(await press()).toBe(oldVersion)
})

test('a broken version is taken away again, and of good ones the last two stay', async () => {
  const { target, pack, press, endAll } = await anInstallation()
  async function update(archive: string) {
    const running = await press(archive)
    // A version that still ran would hold the lock of the one instance, and the next press would
    // exit at once.
    await endAll()
    return [running, await readdir(join(target, 'versions'))]
  }

  expect(await update(await pack('1.1.0', 'broken'))).toEqual(['1.0.0', ['1.0.0']])
  expect(await update(await pack('2.0.0'))).toEqual(['2.0.0', ['1.0.0', '2.0.0']])
  // Only now is there a third good version, so 1.0.0 goes.
  expect(await update(await pack('3.0.0'))).toEqual(['3.0.0', ['2.0.0', '3.0.0']])
  // Going back to a version that is still there leaves the same two folders; only the running
  // version changes.
  expect(await update(await pack('2.0.0'))).toEqual(['2.0.0', ['2.0.0', '3.0.0']])
  expect(await readdir(target)).toEqual(['current', 'versions', 'virelo-desktop'])
})
