/*
 * Runs `installUpdate` on a core from the fixtures, with a found update, while the helper, the
 * steps and the shutdown merely note their names in `done`. `aReadyUpdate` can make any one of
 * them fail by its name. The tests compare the order of these names and check whether the
 * application still runs, quits or offers a manual installation.
 */
import { expect, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { SwitchSteps, switchSteps } from '../../account/switching/switch-steps.ts'
import { aRunningCore } from '../../core/desktop-core.fixture.ts'
import { anUpdater } from '../updater/updater.fixture.ts'
import type { UpdateInstallTransaction } from './install-transaction.ts'
import { installUpdate } from './install-update.ts'

/** Everything that the installation asks of others is noted, and `failing` fails. */
async function aReadyUpdate(failing: Record<string, Error> = {}) {
  const [core, { updater, installer }] = await Promise.all([aRunningCore({ platform: 'linux' }), anUpdater()])
  // Brings the updater to the phase `ready`, without which `installUpdate` refuses.
  await updater.check()
  const done: string[] = []
  const noting = (name: string) => async () => {
    // Noted before it fails, so a failing step appears in `done` as well.
    done.push(name)
    if (failing[name]) throw failing[name]
  }
  const steps = new SwitchSteps()
  for (const step of switchSteps) steps.enrol(step, noting(step))
  core.shutdown.add('drafts', noting('shutdown'))
  const helper = { start: noting('start'), cancel: noting('cancel') }
  const installTransaction = {
    prepare: () => noting('prepare')().then(() => helper),
  } as unknown as UpdateInstallTransaction
  const quit = vi.spyOn(core.shell.app, 'quit').mockImplementation(() => {})
  // The answers are used in order: first to the question whether to install, then to the one about
  // a manual installation.
  function install(...buttons: string[]) {
    core.shell.dialogs.messageBoxes.answer(...buttons)
    return installUpdate({ ...core, updater, installTransaction, accountSwitch: { steps }, isPackaged: true })
  }
  // The page agrees to close unless a test says otherwise for one call.
  const mayLeavePage = vi.spyOn(core.closeConfirmation, 'confirmCloseWithWindow').mockResolvedValue(true)
  const isRunning = () => !core.state.isShuttingDown && core.presence.presence().phase === 'running'
  return { ...core, updater, installer, done, install, mayLeavePage, quit, isRunning }
}

const yes = '安装稳定版并重启'

test('work stops before the helper starts, and then the application quits even after a failed shutdown', async () => {
  const { install, mayLeavePage, done, quit, state } = await aReadyUpdate({ shutdown: new Error('disk full') })
  expect(await install('稍后')).toMatchObject({ phase: 'ready' })
  mayLeavePage.mockResolvedValueOnce(false)
  expect(await install(yes)).toMatchObject({ phase: 'ready' })
  // Neither refusal has got as far as preparing a helper.
  expect(done).toEqual([])

  await expect(install(yes)).rejects.toThrow('DESKTOP_SHUTDOWN_INCOMPLETE')

  expect(done.slice(0, 3)).toEqual(['prepare', 'pause-plan-scheduler', 'close-sessions'])
  // Once the helper has started, a failed shutdown leads to no `cancel`.
  expect(done.slice(-2)).toEqual(['start', 'shutdown'])
  expect(state.quitting).toBe(true)
  // The quit comes 100 ms after the request has settled, so it has to be awaited.
  await expect.poll(() => quit).toHaveBeenCalledOnce()
})

// A failed preparation leaves nothing to take back. From then on the helper is cancelled first,
// and then the scheduler resumes.
test.each([
  ['prepare', ['prepare']],
  ['close-sessions', ['close-sessions', 'cancel', 'resume-plan-scheduler']],
  ['start', ['start', 'cancel', 'resume-plan-scheduler']],
])('a failure in %s leaves the application running', async (step, ending) => {
  const { install, done, updater, isRunning } = await aReadyUpdate({ [step]: new DesktopError('ANY', '没成') })

  await expect(install(yes)).rejects.toThrow('没成')

  expect(done.slice(-ending.length)).toEqual(ending)
  expect(updater.state).toMatchObject({ phase: 'error', message: '没成' })
  expect(isRunning()).toBe(true)
})

test('where nothing can be replaced, the download is kept and can be opened', async () => {
  const prepare = new DesktopError('MANUAL_INSTALL_REQUIRED', '')
  const { install, shell, installer, done, isRunning } = await aReadyUpdate({ prepare })
  // By the time the installer opens, the application must already count as running again, not only
  // after the request has ended.
  const openPath = vi.spyOn(shell.system, 'openPath').mockImplementation(async () => expect(isRunning()).toBe(true))

  expect(await install(yes, '稍后')).toMatchObject({ phase: 'ready', message: '已保留下载的更新，稍后可以继续安装。' })
  expect((await install(yes, '打开安装包')).message).toContain('安装包已打开')
  expect(openPath.mock.calls).toEqual([[installer]])
  openPath.mockRejectedValue(new Error('no program'))
  await expect(install(yes, '打开安装包')).rejects.toMatchObject({ code: 'OPEN_INSTALLER_FAILED' })

  // Each of the three attempts prepares anew, and none stops any work. The set folds the repeated
  // names into one.
  expect(new Set(done)).toEqual(new Set(['prepare']))
  expect(isRunning()).toBe(true)
})

// The end of the update resets the phase only if it is still `updating`, so the quit question
// survives.
test('a quit that is asked for during a manual installation goes on', async () => {
  const { install, shell, presence } = await aReadyUpdate({ prepare: new DesktopError('MANUAL_INSTALL_REQUIRED', '') })
  vi.spyOn(shell.system, 'openPath').mockImplementation(async () => presence.setPhase('confirmingQuit'))

  await install(yes, '打开安装包')

  expect(presence.presence().phase).toBe('confirmingQuit')
})
