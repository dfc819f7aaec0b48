/*
 * Tests the start as a whole on the fake shell: what is registered by its end, what the window can
 * do midway, and how it ends when a step fails or the system shuts down. Some tests call
 * `startDesktop` directly, some stop `startup.run` early through a condition, and those about
 * failures go through `runApplication`, which turns an error into an exit code. Each desktop has a
 * temporary folder, and the services are shut down when the test finishes.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { gatedRequests } from '../../common/bridge/index.ts'
import type { ObservationEvent } from '../../common/observation.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { SwitchSteps, switchSteps } from '../account/switching/switch-steps.ts'
import { runApplication } from '../core/index.ts'
import { workLabels } from '../core/lifecycle/running-work.ts'
import { shutdownOrder } from '../core/lifecycle/shutdown-order.ts'
import { anInstalledDesktop } from './start-desktop.fixture.ts'
import { startDesktop, startup } from './start-desktop.ts'

beforeEach(() => {
  // Keeps the output quiet, and leaves spies behind that later tests examine.
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

async function aDesktop() {
  const desktop = await anInstalledDesktop(await temporaryFolder())
  onTestFinished(() => desktop.shutdown.shutdownServices())
  return desktop
}

test('when the start has ended, nothing that the bridge, a quit or an account switch names is without its service', async () => {
  const desktop = await aDesktop()
  // The mock passes each call on to the real function, so the handlers are registered as well as
  // recorded.
  const answered = vi.fn(desktop.registerHandler)
  const stopped = vi.spyOn(desktop.shutdown, 'add')
  const named = vi.spyOn(desktop.runningWork, 'add')
  // Spied on the prototype, because the account switch is made only during the start.
  const switched = vi.spyOn(SwitchSteps.prototype, 'enrol')

  await startDesktop({ ...desktop, registerHandler: answered })

  // As sets, names that are enrolled more than once count once, such as `notifiers`. The
  // comparison fails for a name too many as well as for one that is missing.
  const firstArguments = (calls: unknown[][]) => new Set(calls.map(([name]) => name))
  expect(firstArguments(answered.mock.calls)).toEqual(new Set(Object.keys(gatedRequests)))
  // `timers-and-updater` is counted in by hand, next to the names that the spy recorded.
  expect(firstArguments([...stopped.mock.calls, ['timers-and-updater']])).toEqual(new Set(shutdownOrder))
  expect(firstArguments(named.mock.calls)).toEqual(new Set(Object.keys(workLabels)))
  expect(firstArguments(switched.mock.calls)).toEqual(new Set(switchSteps))
})

test('the window comes up while every sealed file still waits, and can ask for little until they open', async () => {
  const desktop = await aDesktop()
  const { shell, paths, mainWindow, state } = desktop
  await mkdir(paths.userData)
  // Both are leftovers of an earlier installation. The sealed one has to wait, while
  // `service.json` must go without waiting.
  for (const name of ['account.encrypted', 'service.json']) await writeFile(join(paths.userData, name), 'old')

  // Ended before the local data opens: a step that waited for the sealer would never get there.
  await startup.run(desktop, () => mainWindow.isPageUp)

  expect(state.localStoragePreparing).toBe(true)
  expect(await shell.messages.invoke('vrd:snapshot')).toMatchObject({
    value: { localStoragePreparing: true, account: { status: 'restoring' }, update: { phase: 'idle' } },
  })
  // The snapshot was answered a moment ago, but settings are refused with a code of their own, so
  // the page can tell waiting from failure.
  expect(await shell.messages.invoke('vrd:app-settings')).toMatchObject({ code: 'LOCAL_STORAGE_PREPARING' })
  expect(existsSync(join(paths.userData, 'service.json'))).toBe(false)
})

test('the tray is there before the page has come up', async () => {
  const desktop = await aDesktop()
  const loadIcon = vi.spyOn(desktop.shell.images, 'load')

  // Ends the run as soon as there is a window, which is earlier than its page.
  await startup.run(desktop, () => desktop.mainWindow.current !== undefined)

  expect(desktop.mainWindow.isPageUp).toBe(false)
  expect(loadIcon).toHaveBeenCalledOnce()
})

test('a locked screen takes the focus out of the presence that the window is told', async () => {
  const desktop = await aDesktop()
  const { shell } = desktop
  await startDesktop(desktop)
  shell.window.focus()

  shell.power.emit('lock-screen')
  shell.power.emit('unlock-screen')

  const told = shell.messages.pushed('vrd:desktop-presence').flat()
  // The last three pushes belong to the focus, the lock and the unlock, in that order. Whatever
  // the start itself pushed comes before them and is left out.
  expect(told.slice(-3)).toMatchObject([{ focused: true }, { focused: false }, { focused: true }])
})

// `undefined` only reads the preferences, whereas `null` counts as a bad patch. In the second row
// the patch claims that the hint was seen, yet the answer still says `false`.
test.each([
  [undefined, { ok: true, value: { closeAction: 'background', backgroundHintSeen: false } }],
  [{ closeAction: 'background', backgroundHintSeen: true }, { value: { backgroundHintSeen: false } }],
  [{ closeAction: 'quit' }, { code: 'INVALID_INPUT' }],
  [null, { code: 'INVALID_INPUT' }],
])('the window’s preferences answer %j with %j', async (patch, answer) => {
  const desktop = await aDesktop()
  await startDesktop(desktop)
  expect(await desktop.shell.messages.invoke('vrd:window-preferences', patch)).toMatchObject(answer)
})

test('a start that fails says why, and ends in order with a failing exit code', async () => {
  const desktop = await aDesktop()
  const stopped = vi.fn()
  // Enrolled before the start, so that it is there to be stopped however early the start fails.
  desktop.shutdown.add('drafts', stopped)
  // Without this file the step `build-info` can't succeed, and the message has to name that step.
  await rm(join(desktop.paths.code, 'build-info.json'))

  await runApplication(desktop, () => startDesktop(desktop))

  await expect.poll(() => desktop.shell.ending?.code).toBe(1)
  expect(console.error).toHaveBeenCalledWith('VRD startup failed:', expect.stringContaining('in step build-info'))
  expect(stopped).toHaveBeenCalledOnce()
})

test('after a failed start not even a page that is up is asked', async () => {
  const desktop = await aDesktop()

  await runApplication(desktop, async () => {
    // The whole start runs first, so there is a page that could be asked when the error comes.
    await startDesktop(desktop)
    throw new Error('the last step failed')
  })

  await expect.poll(() => desktop.shell.ending?.code).toBe(1)
  expect(desktop.shell.messages.pushed('vrd:confirm-close')).toEqual([])
})

test('a start that fails while a quit waits for the page ends all the same', async () => {
  const desktop = await aDesktop()
  // The fake shell's exit leaves the page standing, and with it the question that waits for it.
  onTestFinished(() => desktop.mainWindow.events.emit('page-left'))

  await runApplication(desktop, async () => {
    await startDesktop(desktop)
    // Not waited for: the quit is still pending on the page's answer when the error is thrown.
    desktop.shell.app.quit()
    throw new Error('the last step failed')
  })

  expect(desktop.shell.ending?.code).toBe(1)
})

test('a signal during the migration leaves the file as it was, and is neither a start nor a failure', async () => {
  const desktop = await aDesktop()
  const { shell, paths } = desktop
  const credential = join(paths.userData, 'account.encrypted')
  await mkdir(paths.userData)
  await writeFile(credential, 'old')
  vi.spyOn(shell.legacySecrets, 'decrypt').mockImplementation(async () => {
    // The system shuts down in the middle of decrypting, and the secret is still handed over
    // afterwards. So the migration has all it needs to replace the file, and must refrain because
    // of the shutdown alone.
    shell.shutDownSystem()
    return { text: 'token' }
  })
  // Forgets the calls made so far but keeps the mocked behaviour, so the checks on the console
  // below cover this run only.
  vi.clearAllMocks()

  await runApplication(desktop, () => startDesktop(desktop))

  // Code 0 sets this apart from a failed start, which ends with 1.
  await expect.poll(() => shell.ending?.code).toBe(0)
  expect(await readFile(credential, 'utf8')).toBe('old')
  expect(shell.dialogs.messageBoxes.shown).toEqual([])
  expect(console.info).not.toHaveBeenCalled()
  expect(console.error).not.toHaveBeenCalled()
})

test('only a run that never shut down is observed as a crash by the next', async () => {
  // The runs share one folder, since what the last run left there is all that the next can judge
  // it by.
  const folder = await temporaryFolder()
  const observed: string[] = []
  const exported = join(folder, 'export.json')
  async function start() {
    const desktop = await anInstalledDesktop(folder)
    onTestFinished(() => desktop.shutdown.shutdownServices())
    await startDesktop(desktop)
    // The answer must be ready before the export, which asks where to save.
    desktop.shell.dialogs.saveDialogs.answer(exported)
    await desktop.shell.messages.invoke('vrd:diagnostic-export')
    const { events } = JSON.parse(await readFile(exported, 'utf8'))
    observed.push(...events.map((event: ObservationEvent) => event.event_name))
    return desktop
  }

  // The first run is shut down properly and the second is left as it is, so only the third has
  // something to detect. The runs add one, one and two events to the list.
  await (await start()).shutdown.shutdownServices()
  await start()
  await start()

  expect(observed).toEqual(['app.start', 'app.start', 'app.unclean_exit_detected', 'app.start'])
})
