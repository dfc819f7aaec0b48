/*
 * Drives the window from three sides, by the shell's own methods, by the real mouse and keyboard,
 * and by the page's scripts, and compares the events and bounds with what the screen shows. Window
 * systems answer late, so nearly every state is waited for. One window serves all tests in order:
 * some rely on the size it opened with, so those that resize it come later, and the one that
 * closes it for good comes last.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { type IncomingMessage, Session } from '../chromium/session.ts'
import { press, sharedShell } from './running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from './waiting.fixture.ts'

/**
 * The heading is a drag region, so clicks on it act on the window as on a title bar. The page
 * reports its load over its own link, which one test uses to tell that route from the pipe.
 */
const app = sharedShell({
  body: '<h1 style="margin: 0; app-region: drag">Title</h1>',
  preload: `addEventListener('load', () => pageLink.send('loaded'))`,
})

const isOnScreen = (expected: boolean) =>
  eventually(async () => expect(await app.windowsOnScreen('Example')).toHaveLength(expected ? 1 : 0))

/**
 * Undoes minimising, hiding and loss of focus in this order, whichever of them applies. The events
 * expected below, restore before show, follow from it.
 */
async function bringBack(): Promise<void> {
  app.window.restore()
  app.window.show()
  app.window.focus()
  await isOnScreen(true)
  await eventually(() => expect(app.window.isFocused()).toBe(true))
}

test('the window opens at its size in the middle of the screen, without the browser’s frame', async () => {
  await bringBack()
  const [id = ''] = await app.windowsOnScreen('Example')
  // On a screen of 1440 by 1000 the middle is 720, 500, which is 270 + 450 and 150 + 350.
  expect(await app.xdotool('getwindowgeometry', id)).toMatch(/270,150.*900x700/s)
  expect(app.window.bounds()).toEqual({ x: 270, y: 150, width: 900, height: 700 })
  expect(await app.inPage(() => matchMedia('(display-mode: unframed)').matches)).toBe(true)
  await expect(app.window.evaluate('Promise.reject(new Error("from the page"))')).rejects.toThrow('from the page')
})

test('the close button can be refused again and again, though nobody has touched the page', async () => {
  onTestFinished(app.window.events.on('close', event => event.preventDefault()))
  const heard = recordEvents(app.window.events, 'close', 'page-destroyed', 'closed')
  for (const count of [1, 2]) {
    await app.pressKeys('alt+F4')
    await eventually(() => expect(heard).toHaveLength(count))
    // An answer shows that the page outlived the refusal before the next attempt is made.
    await app.window.evaluate('1')
  }
  expect(heard).toEqual(['close', 'close'])
})

test.each([
  { steps: ['hide'], events: ['hide', 'show'] },
  { steps: ['minimize'], events: ['minimize', 'restore'] },
  { steps: ['minimize', 'hide'], events: ['minimize', 'hide', 'restore', 'show'] },
] as const)('after $steps the window is off the screen, keeps working, and comes back', async ({ steps, events }) => {
  const heard = recordEvents(app.window.events, 'show', 'hide', 'minimize', 'restore')
  for (const step of steps) app.window[step]()
  expect(app.window.isFocused()).toBe(false)
  await isOnScreen(false)
  // A timer has to fire while the window is off the screen.
  await app.inPage(() => new Promise(resolve => setTimeout(resolve)))
  await bringBack()
  expect(heard).toEqual(events)
})

test('a maximised window comes back maximised, and still knows its former size', async () => {
  // Each time at another place, or the clicks would count as a third and a fourth.
  const doubleClickTitle = (x: number) =>
    app.xdotool('getactivewindow', 'mousemove', '--window', '%1', x, 20, 'click', '--repeat', 2, 1)
  const geometry = () => app.xdotool('getactivewindow', 'getwindowgeometry')
  await doubleClickTitle(300)
  await eventually(async () => expect(await geometry()).toContain('1440x1000'))
  app.window.hide()
  await isOnScreen(false)
  await bringBack()
  expect(await geometry()).toContain('1440x1000')
  // The second double click undoes the first. It has to lead back to the opening size, though the
  // window was hidden in between.
  await doubleClickTitle(100)
  await eventually(async () => expect(await geometry()).toContain('900x700'))
})

test('what the user does to the window is noticed', async () => {
  const [id = ''] = await app.windowsOnScreen('Example')
  await app.xdotool('windowminimize', id)
  await eventually(() => expect([app.window.isMinimized(), app.window.isFocused()]).toEqual([true, false]))
  await app.xdotool('windowactivate', id)
  await eventually(() => expect([app.window.isMinimized(), app.window.isFocused()]).toEqual([false, true]))
})

test('full screen is entered and left', async () => {
  app.window.setFullScreen(true)
  // The listener is set after the call but in the same turn, so this holds as long as the event
  // isn't sent from within setFullScreen.
  await nextEvent(app.window.events, 'enter-full-screen')
  await eventually(() => expect(app.window.contentSize().width).toBe(1440))
  app.window.setFullScreen(false)
  await nextEvent(app.window.events, 'leave-full-screen')
  // The window is 900 wide again, but its contents may be narrower by the rim.
  await eventually(() => expect(app.window.contentSize().width).toBeLessThanOrEqual(900))
})

test('the window can be moved and sized, but not below its minimum', async () => {
  const [id = ''] = await app.windowsOnScreen('Example')
  app.window.setBounds({ x: 50, y: 60, width: 700, height: 500 })
  await eventually(async () => expect(await app.xdotool('getwindowgeometry', id)).toMatch(/50,60.*700x500/s))
  await app.xdotool('windowsize', id, 100, 100)
  // The request for 100 by 100 ends at the minimum that the shell was given, 400 by 300, measured
  // on the contents.
  await eventually(() => expect(app.window.contentSize()).toEqual({ width: 400, height: 300 }))
})

test('a page that reloads itself isn’t taken for a request to close', async () => {
  const heard = recordEvents(app.window.events, 'close', 'navigation', 'dom-ready')
  // The timer lets the evaluation return before the document that ran it goes away.
  await app.inPage(() => void setTimeout(() => location.reload()))
  await eventually(() => expect(heard).toEqual(['navigation', 'dom-ready']))
})

test('"Reload" in the title bar’s menu reloads, and isn’t taken for a request to close', async () => {
  const heard = recordEvents(app.window.events, 'close', 'navigation', 'dom-ready')
  const pid = await app.chromiumPid()
  // Searched by process instead of title, so that an open menu counts too. The list of ids changes
  // once it shows.
  const chromiumWindows = () => app.xdotool('search', '--onlyvisible', '--pid', pid)
  const withoutMenu = await chromiumWindows()
  await app.pointAt(200, 15)
  await app.xdotool('click', 3)
  await eventually(async () => expect(await chromiumWindows()).not.toBe(withoutMenu))
  await app.xdotool('key', 'Down', 'Return')
  await eventually(() => expect(heard).toEqual(['navigation', 'dom-ready']))
})

test('a new document is told after the old one’s end, also when its socket overtakes the pipe', async () => {
  const heard = recordEvents(app.window.events, 'navigation', 'dom-ready')
  const loaded = deferred<unknown>()
  onTestFinished(app.shell.messages.listen('loaded', loaded.resolve))
  const held: [Session, IncomingMessage][] = []
  // Holds back everything that arrives through the sessions, while the page's own socket goes on.
  // The new page's loaded message thus comes before Chromium's news about the reload.
  const pipe = vi.spyOn(Session.prototype, 'receive').mockImplementation(function (this: Session, message) {
    held.push([this, message])
  })
  // Not awaited here, since its answer may be among the messages held back and the test would wait
  // for itself.
  const reloading = app.inPage(() => void setTimeout(() => location.reload()))
  await loaded.promise
  // The real method must be back before the replay, or each message would be queued again and the
  // loop would never end. Nothing is awaited in between, so no newer message gets ahead of the
  // held ones.
  pipe.mockRestore()
  for (const [session, message] of held) session.receive(message)
  await reloading
  await eventually(() => expect(heard).toEqual(['navigation', 'dom-ready']))
})

test('the quit key asks the application', async () => {
  // The refusal lasts for this test; left in place, it would also stop the quit at the end of the
  // file.
  onTestFinished(app.shell.app.events.on('before-quit', event => event.preventDefault()))
  const asked = nextEvent(app.shell.app.events, 'before-quit')
  await app.pressKeys('ctrl+q')
  await asked
  expect(app.window.isDestroyed()).toBe(false)
})

test('a close that nobody refuses closes the window; a box still shows, and a quit ends Chromium', async () => {
  const heard = recordEvents(app.window.events, 'page-destroyed', 'closed', 'ready')
  const allClosed = nextEvent(app.shell.app.events, 'window-all-closed')
  await app.pressKeys('alt+F4')
  await allClosed
  await isOnScreen(false)

  // With no window left, the box still has to open and answer with the index of the button, 1 for
  // B.
  const box = app.shell.dialogs.showMessageBox({
    type: 'warning',
    title: 'Alone',
    message: 'Done',
    buttons: ['A', 'B'],
  })
  await press(await app.pageTitled('Alone'), 'B')
  expect(await box).toBe(1)

  // Read before quitting, to ask about the same process afterwards. Signal 0 sends nothing and
  // just checks that the pid exists; ESRCH means that it doesn't.
  const pid = await app.chromiumPid()
  expect(await app.quit()).toMatchObject({ code: 0 })
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
  // No ready follows, so a wanted close isn't treated like a crash that brings the page back.
  expect(heard).toEqual(['page-destroyed', 'closed'])
})
