/*
 * Drives a running shell and checks its menus, clipboard, file drags and notifications from
 * outside. The tests share one `app`, so they undo or wait out what would disturb the next one.
 * Input comes in two kinds: Playwright acts on a page directly, while `pointAt`, `pressKeys` and
 * `xdotool` move the desktop's real pointer and keys, which depend on focus and position. What
 * happens later in another process is awaited with `eventually`, and recorders are set up before
 * the step whose events they should catch.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { describe, expect, onTestFinished, test } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { MenuItem } from '../index.ts'
import type { Bus } from '../systems/linux/dbus/bus.ts'
import { playService } from '../systems/linux/desktop-service.fixture.ts'
import { draggedAddresses } from './drop-target.fixture.ts'
import { sharedShell } from './running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from './waiting.fixture.ts'

/**
 * Its natural size is 192 by 96, but the page shows it 50 wide, so it covers x 100 to 150 and y
 * 100 to 125. The clipboard and drag tests aim at 110, 110 to hit it.
 */
const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="192" height="96"><rect width="192" height="96"/></svg>'
const app = sharedShell({
  bus: true,
  body: '<img src="/picture.svg" style="position: fixed; left: 100px; top: 100px; width: 50px"><dialog>Modal</dialog>',
  pages: () => ({ status: 200, type: 'image/svg+xml', body: picture }),
})

describe('a menu', () => {
  // Opens a menu and returns once its first entry is visible. A chosen entry puts its label into
  // `chosen`, so a test can tell what was picked, and an empty list means nothing was.
  async function aMenu(at = { x: 200, y: 200 }) {
    const chosen: string[] = []
    const entry = (label: string, enabled = true) => ({ label, enabled, click: () => chosen.push(label) })
    const items: MenuItem[] = [
      entry('Open'),
      entry('Cut', false),
      'separator',
      { label: 'More', submenu: [entry('Deep')] },
    ]
    const page = await app.pageTitled('Main')
    // Real keys go to whichever window has the focus, and an earlier test may have left it
    // elsewhere for a moment.
    await eventually(() => expect(app.window.isFocused()).toBe(true))
    const menu = app.shell.menus.popup(items, at)
    const item = (name: string) => page.getByRole('menuitem', { name })
    await item('Open').waitFor()
    return { menu, chosen, page, item, entry }
  }

  test('stays inside the window, stands over a modal dialog, and is pressed by the user alone', async () => {
    // A modal dialog lies in the browser's top layer and makes the rest of the page inert, so an
    // ordinary element could be neither seen above it nor clicked.
    await app.inPage(() => document.querySelector('dialog')?.showModal())
    onTestFinished(() => app.inPage(() => document.querySelector('dialog')?.close()))
    const { width, height } = app.window.contentSize()
    // Five pixels from the bottom right corner there is no room for the menu or its submenu, so
    // both have to be moved inwards.
    const { menu, chosen, item } = await aMenu({ x: width - 5, y: height - 5 })
    expect(await app.inPage(() => document.querySelectorAll('dialog[open]').length)).toBe(1)
    // A click made by script isn't a trusted event. If the menu took it, `Open` would end up in
    // `chosen` and the expectation at the end would fail.
    await item('Open').evaluate(button => (button as HTMLElement).click())
    await item('More').hover()
    const box = await item('Deep').boundingBox()
    expect(box && box.x + box.width <= width && box.y + box.height <= height).toBe(true)
    await item('Deep').click()
    await menu.closed
    expect(chosen).toEqual(['Deep'])
  })

  // The keys skip what can't be chosen and wrap around. In the second row, the first Down marks
  // `Open`, the next passes over the disabled `Cut` and the separator to `More`, and Right enters
  // the submenu at `Deep`. In the third, Up starts from the end at `More`, Right and Left go in
  // and out, and Down wraps to `Open`.
  test.each([
    [['Down', 'Return'], ['Open']],
    [['Down', 'Down', 'Right', 'Return'], ['Deep']],
    [['Up', 'Right', 'Left', 'Down', 'Return'], ['Open']],
    [['Down', 'Escape'], []],
  ])('answers the keys %j with %j, and keeps them from the page', async (keys, expected) => {
    // Keeps the pointer off the menu, which opens at 200, 200, so that hovering doesn't mark an
    // entry.
    await app.pointAt(700, 600)
    // A capturing listener on the window comes before those on the elements within, so it would
    // notice a key even if something further down stopped it.
    await app.inPage(() => addEventListener('keydown', () => document.body.append('Heard'), { capture: true }))
    const { menu, chosen } = await aMenu()
    await app.pressKeys(...keys)
    await menu.closed
    expect(chosen).toEqual(expected)
    expect(await app.inPage(() => document.body.textContent)).not.toContain('Heard')
  })

  test('can change while it stands', async () => {
    const { menu, chosen, item, entry } = await aMenu()
    // The new list replaces the old one in the open menu. `entry` still writes to the same
    // `chosen`.
    menu.update([entry('Paste')])
    await item('Paste').click()
    await menu.closed
    expect(chosen).toEqual(['Paste'])
  })

  test('ends by a click beside it, by the next menu, by the program and with its page', async () => {
    const first = await aMenu()
    await first.page.mouse.click(20, 400)
    await first.menu.closed

    const second = await aMenu()
    // Opening this one is what closes the second; nothing else is done to it.
    const third = await aMenu()
    await second.menu.closed
    third.menu.close()
    await third.menu.closed

    const { menu } = await aMenu()
    app.window.reload()
    // The menu must settle although its page is gone. Waiting for the new document as well keeps
    // the next test from starting in the middle of a reload.
    await Promise.all([menu.closed, nextEvent(app.window.events, 'dom-ready')])
  })
})

describe('the clipboard', () => {
  test('takes text while another window has the focus, and claims none', async () => {
    const control = new AbortController()
    // Not awaited here, since it settles only when the box closes. The box serves to take the
    // focus from the main window, and the signal ends it below.
    const box = app.shell.dialogs.showMessageBox({ type: 'info', title: 'Other', message: '', signal: control.signal })
    await app.pageTitled('Other')
    await eventually(() => expect(app.window.isFocused()).toBe(false))
    // Recording starts after the focus was lost, so a focus event heard from here on would come
    // from using the clipboard.
    const heard = recordEvents(app.window.events, 'focus')
    await app.shell.clipboard.writeText('中文\nline')
    expect(await app.shell.clipboard.readText()).toBe('中文\nline')
    expect(await app.inPage(() => document.hasFocus())).toBe(false)
    expect(heard).toEqual([])
    control.abort()
    await box
    await eventually(() => expect(app.window.isFocused()).toBe(true))
  })

  test('takes the picture at a point at its natural size', async () => {
    // The picture has to be decoded before it can be copied.
    await app.inPage(() => document.querySelector('img')?.decode())
    expect(await app.shell.clipboard.copyImageAt({ x: 400, y: 400 })).toBe(false)
    expect(await app.shell.clipboard.copyImageAt({ x: 110, y: 110 })).toBe(true)
    const size = await app.inPage(async () => {
      const [item] = await navigator.clipboard.read()
      // Without a picture the empty blob makes `createImageBitmap` reject, which fails the test. A
      // copy of what is on screen would measure 50 by 25 instead of 192 by 96.
      const { width, height } = await createImageBitmap((await item?.getType('image/png')) ?? new Blob())
      return [width, height]
    })
    expect(size).toEqual([192, 96])
  })
})

test('a file on the held button reaches other programs and the page itself, but none after it was let go', async () => {
  const path = join(app.folder, '结果.csv')
  await writeFile(path, 'a,b')
  // An opaque white square, with four bytes for each pixel.
  const icon = { width: 32, height: 32, pixels: new Uint8Array(32 * 32 * 4).fill(255) }
  const begun = deferred<boolean>()
  onTestFinished(
    app.shell.messages.listen('drag', async () => begun.resolve(await app.window.startFileDrag(path, icon))),
  )
  // The page cancels the browser's own drag and asks the shell for one with the file. It then acts
  // as a drop target too, leaving what it sees in the body's `dataset` for the test to read.
  await app.inPage(() => {
    window.ondragstart = event => {
      event.preventDefault()
      link.send('drag')
    }
    window.ondragover = event => {
      // Cancelling `dragover` is how a page accepts a drop; without it, `drop` would not fire.
      event.preventDefault()
      document.body.dataset.over = String(event.clientX)
    }
    window.ondrop = async event => {
      event.preventDefault()
      document.body.dataset.dropped = String(await link.pathsOf([...(event.dataTransfer?.files ?? [])]))
    }
  })
  const noted = () => app.inPage(() => ({ ...document.body.dataset }))

  await app.pointAt(110, 110)
  // A hand doesn't stop while the shell gets the file ready.
  const steadyMove = Array.from({ length: 60 }, () => ['mousemove_relative', 3, 0, 'sleep', 0.004])
  // Sixty steps of 3 pixels with 4 ms between them take the pointer from x 110 to 290 in about a
  // quarter of a second, with the button held throughout.
  await app.xdotool('mousedown', 1, ...steadyMove.flat())
  // The system learns that the page takes the file only with the move after the one that the page has answered.
  for (const x of [400, 450, 500]) {
    await eventually(async () => {
      for (const step of [0, 20]) await app.pointAt(x + step, 400)
      expect(Number((await noted()).over)).toBeGreaterThanOrEqual(x)
    })
  }
  expect(await begun.promise).toBe(true)
  // Read while the button is still down, as another program under the pointer would.
  expect((await draggedAddresses(app.desktop.env)).trim()).toBe(pathToFileURL(path).href)
  await app.xdotool('mouseup', 1)
  await eventually(async () => expect((await noted()).dropped).toBe(path))
  // With the button up there is nothing to drag with, so the call answers false instead of
  // starting a drag.
  expect(await app.window.startFileDrag(path, icon)).toBe(false)
})

test('without a service for notifications, the page shows them', async () => {
  const notification = app.shell.notifications.show({ title: 'Example', body: '群聊有新消息' })
  const heard = recordEvents(notification.events, 'click', 'close', 'failed')
  notification.close()
  await eventually(() => expect(heard).toEqual(['close']))
})

test('a page that has shown many notifications closes the oldest', async () => {
  const notifications = Array.from({ length: 52 }, () => app.shell.notifications.show({ title: 'Example', body: '' }))
  const closed = notifications.map(({ events }) => recordEvents(events, 'close'))
  // Of 52 notifications the last 50 may stay, so the first two each close once and the others not
  // at all.
  await eventually(() => expect(closed.map(heard => heard.length)).toEqual([1, 1, ...Array(50).fill(0)]))
})

test('a notification goes to the desktop under our name and icon, tells its first click, and can be withdrawn', async () => {
  const daemon = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }
  const shown: unknown[][] = []
  const withdrawn: unknown[] = []
  // The test itself plays the desktop's notification service on the bus, and keeps the calls it
  // gets in `shown` and `withdrawn`.
  const bus: Bus = await playService(app.desktop.env, daemon.interface)
  bus.offer(daemon.path, {
    GetCapabilities: () => ['as', ['actions', 'body']],
    // `push` returns the new length, so the first notification gets the id 1, which the click and
    // the withdrawal below refer to.
    Notify: body => ['u', shown.push(body)],
    CloseNotification: ([id]) => void withdrawn.push(id),
  })

  const notification = app.shell.notifications.show({ title: 'Title', body: '群聊有新消息', silent: true })
  const heard = recordEvents(notification.events, 'click', 'close', 'failed')
  await eventually(() => expect(shown).toHaveLength(1))
  const icon = pathToFileURL(app.options.icon).href
  // The 0 says that no earlier notification is replaced, and -1 leaves the duration to the
  // service. `silent` arrives as the `suppress-sound` hint.
  expect(shown).toEqual([
    ['Example', 0, icon, 'Title', '群聊有新消息', ['default', '查看'], { 'suppress-sound': true }, -1],
  ])
  // The signal is sent again on each attempt, yet a single `click` may be heard: later ones for
  // the same notification don't count.
  await eventually(() => {
    bus.signal(daemon, 'ActionInvoked', 'us', [1, 'default'])
    expect(heard).toEqual(['click'])
  })
  notification.close()
  await eventually(() => expect([heard, withdrawn]).toEqual([['click', 'close'], [1]]))
})
