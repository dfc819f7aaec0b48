/*
 * Kills, freezes or blocks the processes around a running shell and checks what the application
 * hears and what survives. The tests share one shell and its window, so page ids, bounds and
 * stored data carry over from one to the next. Listeners are set before the blow falls, because
 * the events may come while the test is still waiting for something else. The last test takes the
 * screen away, so nothing that needs a window can follow it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { processesNaming } from '../../tests/support/machine/processes.ts'
import { Session } from '../chromium/session.ts'
import { press, sharedShell } from './running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from './waiting.fixture.ts'

const app = sharedShell()

async function signalPages(signal: NodeJS.Signals): Promise<void> {
  for (const { command, kill } of await processesNaming(app.folder)) {
    // Chromium names the kind of each child process in its arguments, so this spares the browser
    // process and reaches the renderers alone.
    if (command.includes('--type=renderer')) kill(signal)
  }
}

const killChromium = async () => void process.kill(await app.chromiumPid(), 'SIGKILL')

test.each([
  ['page', () => signalPages('SIGKILL')],
  ['browser', killChromium],
])('when the %s dies, the window comes back with new contents, in its place', async (_name, kill) => {
  const { window, shell } = app
  const oldId = window.pageId
  const heard = recordEvents(window.events, 'page-destroyed', 'ready', 'dom-ready', 'close', 'closed')
  // The id grows by one with each recovery, so the second run asks for another width than the
  // first and can't pass on bounds left over. With id 1 the window is 641 wide and its contents
  // 633, as the rim takes 4 on either side.
  const place = { x: 70, y: 80, width: 640 + oldId, height: 480 }
  window.setBounds(place)
  await eventually(() => expect(window.contentSize().width).toBe(place.width - 8))
  onTestFinished(shell.messages.handle('who', (_payload, sender) => sender.pageId))
  // This evaluation never settles by itself; the page's death has to reject it. The expectation is
  // attached before the kill, so the rejection finds a handler.
  const waiting = expect(window.evaluate('new Promise(() => {})')).rejects.toThrow()

  const destroyed = nextEvent(window.events, 'page-destroyed')
  const ready = nextEvent(window.events, 'ready')
  await kill()
  expect(await destroyed).toEqual([oldId])
  expect(await ready).toEqual([oldId + 1])
  await waiting
  // Neither close nor closed is among them: to the application it is still the same window.
  expect(heard).toEqual(['page-destroyed', 'ready', 'dom-ready'])
  // The handler was registered before the old page died and answers the new one, with the new
  // sender's id.
  expect(await app.inPage(() => link.invoke('who'))).toBe(oldId + 1)
  await eventually(async () => {
    const [id = ''] = await app.windowsOnScreen('Example')
    // xdotool prints position and size on separate lines, and the s flag lets the pattern run
    // across them.
    expect(await app.xdotool('getwindowgeometry', id)).toMatch(new RegExp(`70,80.*${place.width}x480`, 's'))
  })
})

test('pages that were quicker than the scripts meant for them still come to work', async () => {
  const { post } = Session.prototype
  const late: (() => void)[] = []
  const spy = vi.spyOn(Session.prototype, 'post').mockImplementation(function (this: Session, ...call) {
    const send = () => post.apply(this, call)
    if (call[0] !== 'Page.addScriptToEvaluateOnNewDocument') return send()
    // push returns the new length, so the first held call goes on to set the listener and later
    // ones just wait in the queue. The splice empties the queue, so a later page starts over with
    // a listener of its own.
    if (late.push(send) > 1) return
    this.events.on('Page.domContentEventFired', () => {
      for (const sendNow of late.splice(0)) sendNow()
    })
  })
  onTestFinished(() => spy.mockRestore())
  const ready = nextEvent(app.window.events, 'ready')
  await killChromium()
  await ready
  expect(await app.inPage(() => typeof link)).toBe('object')

  // The spy is still in place, so the box's page gets its scripts late as well and must still
  // report the click.
  const answer = app.shell.dialogs.showMessageBox({
    type: 'info',
    title: 'Box',
    message: 'Go on?',
    buttons: ['No', 'Yes'],
  })
  await press(await app.pageTitled('Box'), 'Yes')
  expect(await answer).toBe(1)
})

test('when Chromium dies, an open box counts as cancelled and a hidden window stays hidden', async () => {
  app.window.hide()
  const box = app.shell.dialogs.showMessageBox({
    type: 'info',
    title: 'Box',
    message: '',
    buttons: ['A', 'B'],
    cancelId: 1,
  })
  await app.pageTitled('Box')
  const ready = nextEvent(app.window.events, 'ready')
  await killChromium()
  // The promise resolves with cancelId instead of rejecting, so callers need no separate path for
  // a crash.
  expect(await box).toBe(1)
  await ready
  await eventually(async () => expect(await app.windowsOnScreen('Example')).toEqual([]))
  expect(app.window.isVisible()).toBe(false)
  app.window.show()
  await eventually(async () => expect(await app.windowsOnScreen('Example')).toHaveLength(1))
})

test('a page that hangs is told as unresponsive and left to go on', async () => {
  const heard = recordEvents(app.window.events, 'unresponsive', 'page-destroyed')
  // A stopped process is alive but answers nothing, which is how a hanging page looks from
  // outside. SIGCONT lets it go on where it was.
  await signalPages('SIGSTOP')
  await nextEvent(app.window.events, 'unresponsive')
  await signalPages('SIGCONT')
  expect(await app.window.evaluate('1 + 1')).toBe(2)
  expect(heard).toEqual(['unresponsive'])
})

test('the page’s storage lasts to the next start, also past a profile lock of another host', async () => {
  await app.inPage(() => localStorage.setItem('kept', 'yes'))
  await app.quit()
  const lock = join(app.options.userDataFolder, 'chromium/SingletonLock')
  // The link can't be made while another entry has its name, and force covers the case that
  // quitting has already removed the lock.
  await rm(lock, { force: true })
  await symlink('another-host-4242', lock)
  await app.start()
  expect(await app.inPage(() => localStorage.getItem('kept'))).toBe('yes')
  expect(await readdir(app.desktop.env.XDG_DATA_HOME ?? '')).not.toContain('applications')
})

test('a Chromium that a killed application has left behind holds up no start, and its passing files go', async () => {
  await app.quit()
  const passing = join(app.options.userDataFolder, 'chromium/taken')
  await mkdir(join(passing, 'print-1'), { recursive: true })
  const profile = `--user-data-dir=${join(app.options.userDataFolder, 'chromium')}`
  const orphan = spawn(app.options.chromium ?? '', [profile, '--no-sandbox', '--no-first-run'], {
    env: app.desktop.env,
    detached: true,
    stdio: 'ignore',
  })
  // Listened for before the start, since the orphan is expected to die while the shell is
  // starting.
  const ended = once(orphan, 'exit')
  // The orphan must really be up on this profile before the shell starts, or there would be
  // nothing in the way.
  await eventually(async () => expect(await app.windowsOnScreen('Chromium')).not.toEqual([]))
  await app.start()
  expect(await app.inPage(() => 1 + 1)).toBe(2)
  expect(await ended).toEqual([null, 'SIGKILL'])
  // The folder itself stays and just its contents go; reading a missing folder would fail here.
  expect(await readdir(passing)).toEqual([])
})

test('when the screen goes, the application hears the session end and the process exits', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => complaints.mockRestore())
  const heard = recordEvents(app.window.events, 'session-end')
  // Another test's screen may take the number of this one at once.
  app.desktop.env.DISPLAY = ':65000'
  // The shared shell's clean-up stops this desktop once more after the last test, so stopping has
  // to bear being repeated.
  await app.desktop.stop()
  expect(await app.ended).toMatchObject({ code: 0 })
  expect(heard).toEqual(['session-end'])
})
