/*
 * Runs the macOS and Windows transactions on temporary folders, with a shell script in place of
 * the real helper. The script notes its commands in a file beside the plan and enters its own
 * process number there. `anInstallation` builds the transaction, and `leave` prepares a real one
 * and then rewrites its plan to the state that a test needs. The tests then call `acknowledge`,
 * `recover` or `lastResult` and look at the error, the health marker, the plan or the noted
 * commands. `commands` finds the plan through the transaction's folder, so something must have
 * been prepared before it is called.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aRelease } from '../feed/releases.fixture.ts'
import { healthMarkerBeside, type InstallPlan, planPathIn, readPlan, writePlan } from './install-plan.ts'
import { PosixInstallTransaction } from './posix-install-transaction.ts'
import { WindowsInstallTransaction } from './windows-install-transaction.ts'

type Platform = 'darwin' | 'win32'

/**
 * `spawnSync` returns after its child has ended, so this number stands for a process that is gone.
 */
const deadPid = spawnSync('true').pid
/**
 * As long as the 32 random bytes in hex that `newPlan` makes, but known beforehand, so that a test
 * can pass it or miss it on purpose.
 */
const nonce = 'a'.repeat(64)

/** Notes each command beside the plan, and enters itself there. `trouble` is a line that it runs first. */
const scriptedHelper = (trouble: string) => `#!/bin/sh
case $1 in *.cjs) shift;; esac
echo $1 >> "$2.commands"
${trouble}
sed -i 's/"helperPID":[0-9]*,//; s/^{/{"helperPID":'$$',/' "$2"
`

/**
 * `limitMs` bounds both the registration and the confirmation. The long default keeps a slow
 * machine from failing a test, while tests of a timeout pass 100 or 0.
 */
async function anInstallation(platform: Platform, { trouble = '', limitMs = 30_000 } = {}) {
  const [userData, target, helperFolder] = await Promise.all([temporaryFolder(), temporaryFolder(), temporaryFolder()])
  for (const suffix of ['', '.exe', '.cjs']) {
    // The mode lets the scripts run as programs. Of the three, the macOS transaction is given the
    // bare name, and the Windows one only the folder.
    await writeFile(join(helperFolder, `vrd-update-helper${suffix}`), scriptedHelper(trouble), { mode: 0o755 })
  }
  const installed = {
    userData,
    target,
    runningVersion: '1.0.0',
    patience: { registrationMs: limitMs, confirmationMs: limitMs },
  }
  const isMac = platform === 'darwin'
  const transaction = isMac
    ? new PosixInstallTransaction({ ...installed, platform, helperSource: join(helperFolder, 'vrd-update-helper') })
    : new WindowsInstallTransaction({ ...installed, helperFolder })
  const root = join(userData, isMac ? 'update-transactions' : 'windows-update-transactions')
  // `prepare` chooses the folder's name itself, so it can only be looked up afterwards.
  const planPath = async () => planPathIn(join(root, (await readdir(root))[0] ?? ''))
  const commands = async () => (await readFile(`${await planPath()}.commands`, 'utf8')).trim().split('\n')

  /** A real transaction, brought to where another run has left it. */
  async function leave(change: Partial<InstallPlan>) {
    // This runs the script, so the noted commands begin with `prepare` after every `leave`.
    await transaction.prepare(aRelease(), 'installer')
    const path = await planPath()
    // By default both processes are dead, as after a crash. `change` comes last, so a test can
    // bring one back to life or spoil the nonce.
    const plan = { ...(await readPlan(path)), nonce, parentPID: deadPid, helperPID: deadPid, ...change }
    await writePlan(path, plan)
    // The arguments keep the usual nonce even where `change` has put another into the plan, which
    // is how a mismatch arises.
    return { path, plan, args: [`--vrd-update-id=${plan.id}`, `--vrd-update-nonce=${nonce}`] }
  }
  return { transaction, root, leave, commands }
}

/**
 * What a new version finds at its first start: the plan's version is the running one, and the
 * helper is alive, for which this test process stands in.
 */
const launching = { phase: 'launching', version: '1.0.0', oldVersion: '0.9.0', helperPID: process.pid } as const

// The two platforms name the phases of a success and of the replacement differently, so the tests
// take them as parameters.
describe.each([
  ['darwin', 'confirmed', 'replacing'],
  ['win32', 'complete', 'installing'],
] as const)('on %s', (platform, success, replacing) => {
  test('a helper that never registers fails the start', async () => {
    // The script ends at `install` before it enters its number, while `prepare` passes the
    // condition and works as usual. So the start is what fails.
    const { transaction } = await anInstallation(platform, { trouble: '[ $1 = install ] && exit', limitMs: 100 })
    const helper = await transaction.prepare(aRelease(), 'installer')
    await expect(helper.start('install')).rejects.toMatchObject({ code: 'UPDATE_HELPER_FAILED' })
  })

  test.each([
    [success, undefined],
    ['rolled-back', '更新确认未完成，尚未开始恢复旧版数据。'],
  ] as const)('a new version reports its start, and waits for the phase %s', async (phase, failure) => {
    const { transaction, leave } = await anInstallation(platform)
    const { path, plan, args } = await leave(launching)
    // Not awaited, since it settles only after the plan changes below. The `catch` turns a failure
    // into its sentence, so `undefined` means success.
    const outcome = transaction.acknowledge(args, true).catch(error => error.message)
    const marker = () => readFile(healthMarkerBeside(path), 'utf8').then(JSON.parse)
    // The plan may change only once the marker is there. Earlier, `acknowledge` might no longer
    // find a transaction in the phase `launching`.
    await expect.poll(marker).toMatchObject({ nonce, version: '1.0.0', pid: process.pid })
    // The wanted phase ends the wait. Any other phase but `launching` fails it at once, without
    // waiting for the limit.
    await writePlan(path, { ...plan, phase })
    expect(await outcome).toBe(failure)
  })

  test('a helper that stays silent fails the new version', async () => {
    const { transaction, leave } = await anInstallation(platform, { limitMs: 0 })
    await expect(transaction.acknowledge((await leave(launching)).args, true)).rejects.toThrow('更新确认超时')
  })

  // Each row spoils one condition of an otherwise valid start. Health is judged before any plan is
  // read, hence its own sentence.
  test.each<[string, Partial<InstallPlan>, boolean, string]>([
    ['is unhealthy', {}, false, '新版启动验证未通过。'],
    ['has another nonce', { nonce: 'b'.repeat(64) }, true, '新版启动事务校验未通过。'],
    ['is another version', { version: '2.0.0' }, true, '新版启动事务校验未通过。'],
    ['is another installation', { target: '/' }, true, '新版启动事务校验未通过。'],
    ['comes too late', { phase: 'rolled-back' }, true, '新版启动事务校验未通过。'],
  ])('a start that %s leaves no marker, and an ordinary one checks nothing', async (_, change, isHealthy, sentence) => {
    const { transaction, leave } = await anInstallation(platform)
    const { path, args } = await leave({ ...launching, ...change })
    await expect(transaction.acknowledge(args, isHealthy)).rejects.toThrow(sentence)
    // Without an id and a nonce it is an ordinary start, which passes even when unhealthy.
    await transaction.acknowledge([], isHealthy)
    expect(existsSync(healthMarkerBeside(path))).toBe(false)
  })

  // Both processes are dead unless a row says otherwise. An interrupted replacement gets a helper
  // for `recover`. A finished one, one with a living process, and one of another target or other
  // user data are left alone. A merely prepared one is cancelled on macOS only.
  test.each<[Partial<InstallPlan>, string[]]>([
    [{ phase: replacing }, ['recover']],
    [{ phase: 'launching' }, ['recover']],
    [{ phase: success, helperPID: process.pid }, []],
    [{ phase: 'launching', target: '/' }, []],
    [{ phase: 'launching', userData: '/' }, []],
    [{ phase: 'prepared' }, platform === 'darwin' ? ['cancel'] : []],
    [{ phase: 'prepared', parentPID: process.pid }, []],
    [{ phase: success }, []],
  ])('a start that finds %j gives the helper %j', async (change, expected) => {
    const { transaction, leave, commands, root } = await anInstallation(platform)
    const { path } = await leave(change)
    // A folder without a plan is passed by.
    await mkdir(join(root, 'ffffffff-ffff-ffff-ffff-ffffffffffff'))
    const isTakenOver = expected.includes('recover')

    expect(await transaction.recover([])).toBe(isTakenOver)

    expect(await commands()).toEqual(['prepare', ...expected])
    // The new helper has to wait for this process, no longer for the one that began the
    // installation.
    if (isTakenOver) expect((await readPlan(path)).parentPID).toBe(process.pid)
  })

  // The plan's `oldVersion` is the running 1.0.0 by default. With 0.9.0 the rollback concerns
  // another version, so the user reads nothing, which the empty pattern stands for.
  test.each<[Partial<InstallPlan>, RegExp]>([
    [{ phase: 'rolled-back' }, /已恢复原(版本|应用)/],
    [{ phase: 'rolled-back', oldVersion: '0.9.0' }, /^$/],
    [{ phase: 'rolled-back', target: '/' }, /^$/],
    [{ phase: 'rolled-back', shellRestored: false }, platform === 'win32' ? /快捷方式/ : /已恢复原版本/],
    [{ phase: 'installer-stuck' }, platform === 'win32' ? /人工检查/ : /^$/],
    [{ phase: success }, /^$/],
  ])('after %j the user reads %s', async (change, text) => {
    const { transaction, leave } = await anInstallation(platform)
    await leave(change)
    expect((await transaction.lastResult()) ?? '').toMatch(text)
  })
})

test('a start amid an installation makes way for the new version, unless the helper has long been silent', async () => {
  const { transaction, leave, commands } = await anInstallation('darwin')
  const { path, args } = await leave({ phase: 'launching', helperPID: process.pid })
  // The helper lives and its plan has just been written, so this start has to give way.
  expect(await transaction.recover([])).toBe(true)
  // With the transaction's own nonce this is the very version that the helper has started, and it
  // must go on.
  expect(await transaction.recover(args)).toBe(false)
  // The plan now looks decades old, far beyond the 120 seconds allowed. The process number still
  // lives, so the start goes on but no second helper is started.
  await utimes(path, 0, 0)
  expect(await transaction.recover([])).toBe(false)
  expect(await commands()).toEqual(['prepare'])
})

// The script fails at `cancel` too, yet the user reads the sentence about the preparation. On
// macOS the printed word, not the exit code, tells a place that can't be replaced from other
// failures.
test.each([
  [
    'darwin',
    'echo MANUAL_INSTALL_REQUIRED; exit 1',
    '当前位置不支持自动替换，请通过 DMG 手动安装。',
    ['prepare', 'cancel'],
  ],
  ['darwin', 'exit 1', '新版安装准备失败，当前应用未替换。', ['prepare', 'cancel']],
  ['win32', 'exit 1', '更新准备失败，原应用与用户数据仍保留。', ['prepare']],
] as const)('on %s a helper that does "%s" fails the preparation', async (platform, trouble, sentence, expected) => {
  const { transaction, commands } = await anInstallation(platform, { trouble })
  await expect(transaction.prepare(aRelease(), 'installer')).rejects.toThrow(sentence)
  expect(await commands()).toEqual(expected)
})

test('on Windows a process may acknowledge twice, but not after another one', async () => {
  const { transaction, leave } = await anInstallation('win32', { limitMs: 0 })
  const { path, args } = await leave(launching)
  // The second round meets the marker of the first. It bears this process's number, so it counts
  // as a repetition and again ends in the timeout.
  for (const _ of [1, 2]) await expect(transaction.acknowledge(args, true)).rejects.toThrow('更新确认超时')
  await writeFile(healthMarkerBeside(path), JSON.stringify({ nonce, version: '1.0.0', pid: deadPid }))
  await expect(transaction.acknowledge(args, true)).rejects.toThrow('Conflicting update acknowledgement')
  // No temporary file may remain beside the plan, even after the refused attempt.
  expect((await readdir(dirname(path))).filter(name => name.endsWith('.tmp'))).toEqual([])
})
