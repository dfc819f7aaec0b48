/*
 * Covers an installation that meets a running turn, a start with update arguments that can't be
 * confirmed, and a start after an update was undone. Single methods of `PosixInstallTransaction`
 * are replaced where a test needs a given outcome, while the desktop around them runs. The build
 * module is mocked with keys from the signing tool and a switch for `isPackaged`, which is reset
 * after each test together with the spies.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { faults, steps } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { PosixInstallTransaction } from '../../updates/install/posix-install-transaction.ts'
import type { UpdateHelper } from '../../updates/install/update-helper.ts'
import { anInstalledDesktop } from '../start-desktop.fixture.ts'
import { startDesktop } from '../start-desktop.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

/**
 * Mock factories are hoisted above the imports, so the switch has to be hoisted as well to exist
 * in time.
 */
const build = vi.hoisted(() => ({ isPackaged: false }))

vi.mock('../../../common/build.ts', async original => ({
  ...(await original<object>()),
  trustedUpdateKeys: (await import('../../../tools/signing-key.mjs')).readTrustedKeys(),
  // A getter reads the switch at each access, so a test can start the workbench unpackaged and
  // make the build count as packaged afterwards.
  get isPackaged() {
    return build.isPackaged
  },
}))

afterEach(() => {
  build.isPackaged = false
  vi.restoreAllMocks()
})

test("a turn that can't be stopped fails the installation, and the application goes on working", async () => {
  const { services, folder, shell, state, closeConfirmation, ask, write, until, finishTask } = await aWorkbench()
  build.isPackaged = true
  vi.spyOn(closeConfirmation, 'confirmCloseWithWindow').mockResolvedValue(true)
  const helper = { start: vi.fn(), cancel: vi.fn() }
  vi.spyOn(PosixInstallTransaction.prototype, 'prepare').mockResolvedValue(helper as unknown as UpdateHelper)
  await writeFile(join(folder, 'archive'), 'packed')
  await services.office.releases.publish({ version: '0.2.0', channel: 'stable', archive: join(folder, 'archive') })
  // The check that follows the start would come between.
  await expect.poll(() => services.requests(/\.yml$/)).not.toEqual([])
  await expect.poll(() => ask('vrd:check-updates')).toMatchObject({ value: { phase: 'ready' } })

  // The first step gives the test something to wait for; the silence after it keeps the turn open,
  // so the installation meets a running one.
  services.model.next([steps.say('写到一半'), steps.silence()])
  await write('比较两组')
  await until(view => JSON.stringify(view.state).includes('写到一半'))
  // While each cancel request is answered with 503, the stop can't be confirmed. `repair` ends
  // this before the next task is run.
  const repair = services.faults.always(/\/requests\/.+\/cancel$/, faults.answerWith(503))
  shell.dialogs.messageBoxes.answer('安装稳定版并重启')

  expect(await ask('vrd:install-update')).toMatchObject({ code: 'TASK_STOP_UNCONFIRMED' })

  // The helper has been prepared by now, so the failure must release it: cancelled once, never
  // started.
  expect(helper.start.mock.calls.length).toBe(0)
  expect(helper.cancel.mock.calls.length).toBe(1)
  expect(shell.messages.pushed('vrd:update-state').at(-1)).toMatchObject([{ phase: 'error' }])
  expect(state.isShuttingDown).toBe(false)
  repair()
  await finishTask('再来一次')
})

test('a new version that no helper waits for ends its start before it opens the local data', async () => {
  const desktop = await anInstalledDesktop(await temporaryFolder())
  onTestFinished(() => desktop.shutdown.shutdownServices())
  const updateArguments = [`--vrd-update-id=${crypto.randomUUID()}`, `--vrd-update-nonce=${'a'.repeat(64)}`]
  vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'main.js', ...updateArguments])

  await expect(startDesktop(desktop)).rejects.toThrow('新版启动事务校验未通过。')

  // The flag is still set, so the start gave up before local storage was ready.
  expect(desktop.state.localStoragePreparing).toBe(true)
  // Notices and diagnostics have started by now, and would like to store something.
  await desktop.shutdown.shutdownServices()
  // Listed after the shutdown, when late writes have had their chance. Names that merely contain
  // `.encrypted` count too, not just those that end with it.
  const files = await readdir(desktop.paths.userData, { recursive: true })
  expect(files.filter(name => name.includes('.encrypted'))).toEqual([])
})

test('a start after an update that was undone tells of it', async () => {
  const desktop = await anInstalledDesktop(await temporaryFolder())
  onTestFinished(() => desktop.shutdown.shutdownServices())
  const message = '上次更新未能完成，已恢复原版本。'
  // Only the result of the last update is supplied; the push shows that the start passes its text
  // on to the window.
  vi.spyOn(PosixInstallTransaction.prototype, 'lastResult').mockResolvedValue(message)

  await startDesktop(desktop)

  expect(desktop.shell.messages.pushed('vrd:update-state')).toContainEqual([
    expect.objectContaining({ phase: 'idle', message }),
  ])
})
