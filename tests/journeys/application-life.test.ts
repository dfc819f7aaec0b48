/*
 * Takes the application through its life as a process: start, close, second launch, tray, quit,
 * kill and failed start. Each test changes something, ends or damages a process, and then looks at
 * the window again. The window's state is asked from the application itself and polled, since it
 * follows a close or a click with some delay. A changed setting behind the account menu serves as
 * the proof that both the sign-in and the stored data survived.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, prepareJourney, startJourney } from '../support/journeys/journey.ts'
import { findTrayIcon, playPanel } from '../support/machine/panel.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'

async function presence({ page }: Journey) {
  // A refused answer is returned as it is, so that a polled expectation shows the error when it
  // fails.
  const answer = await page.evaluate(() => window.desktop.desktopPresence())
  return answer.ok ? answer.value : answer
}

function reasoningSwitch({ page }: Journey, checked: boolean) {
  // State and name are matched together, so waiting for this locator means waiting until the
  // switch is usable and in the given position.
  return page.getByRole('switch', { name: '显示思考过程', checked, disabled: false })
}

/** Signed in, with one setting changed. */
async function aUsedDesktop(): Promise<Journey> {
  const journey = await startJourney()
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '偏好设置')
  await reasoningSwitch(journey, false).click()
  await reasoningSwitch(journey, true).waitFor()
  return journey
}

async function findTheSetting(journey: Journey): Promise<void> {
  // The account menu needs a signed-in person, so this one look checks the session and the setting
  // together.
  await chooseFromAccountMenu(journey.page, '偏好设置')
  await reasoningSwitch(journey, true).waitFor()
}

test('start, see the first page, close, bring back, quit', async () => {
  const journey = await startJourney()
  expect(await journey.page.title()).toBe('Virelo Desktop')
  await journey.control('heading', '欢迎使用').waitFor()
  await journey.picture('first-page')

  await journey.closeWindow()
  // Without a tray, closing only minimises: the process keeps running, and the window stays within
  // reach.
  await expect.poll(() => presence(journey)).toMatchObject({ phase: 'running', minimized: true })

  // The second launch finds the first one running, says so, ends with 0, and leaves the existing
  // window in front.
  expect(await journey.installation.launch().exited).toBe(0)
  await expect.poll(() => presence(journey)).toMatchObject({ visible: true, minimized: false, focused: true })
  expect(journey.installation.output).toContain('is running already')

  await journey.quit()
})

test('with a tray: closing hides the window, and the icon brings it back, leads to the settings and quits', async () => {
  // Prepared but not yet started: the panel has to be on the bus before the application comes up
  // and looks for a tray.
  const journey = await prepareJourney({ bus: true })
  const panel = await playPanel(journey.installation.desktop.env)
  await journey.start()
  await signIn(journey.page, journey.services.trial)
  const icon = await findTrayIcon(panel)
  async function closeToTray() {
    await journey.closeWindow()
    await expect.poll(() => presence(journey)).toMatchObject({ phase: 'running', visible: false })
  }

  await closeToTray()
  await icon.click()
  await expect.poll(() => presence(journey)).toMatchObject({ visible: true, minimized: false, focused: true })

  await closeToTray()
  await icon.choose('设置')
  await reasoningSwitch(journey, false).click()
  await reasoningSwitch(journey, true).waitFor()

  await closeToTray()
  await journey.quit(() => icon.choose('退出 Virelo'))
  await journey.start()
  await findTheSetting(journey)
})

test('quitting while a request is running asks first, and loses nothing', async () => {
  const journey = await aUsedDesktop()
  // The request reaches the service but gets no answer until `release`, which keeps work running
  // for as long as the test needs it.
  const held = journey.services.hold('POST /api/auth/update-profile')
  await journey.page.evaluate(() => {
    // Not awaited, because the answer is held back and `evaluate` would otherwise not return.
    void window.desktop.businessRequest({ method: 'POST', path: '/auth/update-profile', body: { nickname: '小林' } })
  })
  // Without this wait the quit could overtake the request and find nothing running.
  await held.arrived

  await journey.askToQuit()
  const question = await journey.messageBox()
  expect(question.text).toContain('文件或桌面操作')
  await journey.picture('running-work', question.page)
  await question.press('继续运行')
  await expect.poll(() => presence(journey)).toMatchObject({ phase: 'running' })

  await journey.askToQuit()
  await (await journey.messageBox()).press('退出 Virelo')
  expect(await journey.exited()).toBe(0)
  // Released only after the exit, which shows that the confirmed quit did not wait for the answer.
  held.release()

  await journey.start()
  await findTheSetting(journey)
})

test('when the main process is killed no browser stays behind, and the next start finds everything', async () => {
  const journey = await aUsedDesktop()

  await journey.kill()
  await journey.start()

  await findTheSetting(journey)
})

// Chromium gives its child processes a `--type=` argument, so the browser process is the one
// without it, and a page runs in one with `--type=renderer`.
test.each([
  ['the browser', (command: string) => command.includes('--remote-debugging-pipe') && !command.includes('--type=')],
  ['the page', (command: string) => command.includes('--type=renderer')],
])('when %s is killed the window comes back, still signed in, and can quit', async (_, isVictim) => {
  const journey = await aUsedDesktop()
  const findVictims = async () => (await journey.installation.processes()).filter(({ command }) => isVictim(command))
  const victims = await findVictims()
  // With no victims the loop below would kill nothing and the test would prove nothing.
  expect(victims).not.toEqual([])

  for (const victim of victims) victim.kill()
  // Waits for a replacement and not just for the old ones to go: with old pids 10 and 11, a list
  // of only 11 is not enough, but one that contains 12 is.
  await expect
    .poll(async () => (await findVictims()).some(({ pid }) => victims.every(old => old.pid !== pid)))
    .toBe(true)
  // The earlier page went with its process, so the journey needs the new one before it can look
  // for the setting.
  await journey.findWindow()

  await findTheSetting(journey)
  await journey.quit()
})

test('without a browser the start ends with the line that says what to install', async () => {
  const { installation } = await prepareJourney({ env: { VIRELO_CHROMIUM: '/no/such/browser' } })

  expect(await installation.launch().exited).toBe(1)

  expect(installation.output).toMatch(/VRD startup failed: .*Install Chromium/)
  // The start must fail before it has written secrets into the user's data.
  expect(existsSync(join(installation.userData, 'local-secrets'))).toBe(false)
})
