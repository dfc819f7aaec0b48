// The bus is a real one: it checks every message and drops a peer that writes a wrong byte.

import { execFile } from 'node:child_process'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { playPanel } from '../../../tests/support/machine/panel.ts'
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/support/machine/virtual-desktop.ts'
import { eventually } from '../../tests/waiting.fixture.ts'
import type { Method } from './dbus/bus.ts'
import { Variant } from './dbus/types.ts'
import { playService } from './desktop-service.fixture.ts'
import { Linux } from './linux.ts'

/**
 * The four bytes differ so that a swapped channel shows. They stand for blue, green, red and
 * alpha, and the tray must send them as alpha, red, green, blue: `ff 33 22 11`.
 */
const icon = { width: 1, height: 1, pixels: Uint8Array.of(0x11, 0x22, 0x33, 0xff) }
let desktop: VirtualDesktop
let linux: Linux

// Making a `Linux` opens no connection yet, so a test may put another in its place without closing
// this one.
beforeEach(async () => {
  desktop = await startVirtualDesktop({ bus: true })
  linux = new Linux(desktop.env)
})
afterEach(async () => {
  linux.close()
  await desktop.stop()
})

/** Calls through the system's own client, which shares no code with ours. */
async function callFromOutside(name: string, ...args: string[]): Promise<string> {
  // `desktop` doubles as the options of `execFile`, which takes `env` from it, so the client
  // reaches the test's bus. A failed call makes the client exit with an error, and the promise
  // rejects.
  const { stdout } = await promisify(execFile)('dbus-send', ['--print-reply', `--dest=${name}`, ...args], desktop)
  // The client spreads nested values over indented lines. On a single line, a plain string or a
  // pattern with `.*` can match across them.
  return stdout.replace(/\s+/g, ' ')
}

test.each(['no services', 'no bus'])('a desktop with %s has neither tray nor file dialog', async lack => {
  // The other case needs no setup: the bus runs, but nobody on it answers to the names of a tray
  // or a portal.
  if (lack === 'no bus') linux = new Linux({ DBUS_SESSION_BUS_ADDRESS: 'unix:path=/missing' })
  expect(await linux.createTray('Example', icon)).toBeUndefined()
  expect(await linux.showFileDialog({ kind: 'file', title: '' }, undefined)).toBeUndefined()
})

describe('the tray', () => {
  test('shows its icon, tip and menu, and tells clicks', async () => {
    // The panel has to be there first, because `createTray` gives up when its registration finds
    // no taker.
    const { items } = await playPanel(desktop.env)
    const tray = await linux.createTray('Example', icon)
    // What the tray registers is the name of its own connection, which serves below as the address
    // for calls from outside.
    const [name = ''] = items
    const clicks: string[] = []
    const entry = (label: string, enabled = true) => ({ label, enabled, click: () => clicks.push(label) })
    tray?.events.on('click', () => clicks.push('icon'))
    tray?.setToolTip('正在运行')
    tray?.setMenu([entry('a_b', false), 'separator', { label: 'More', submenu: [entry('退出')] }])

    const properties = await callFromOutside(
      name,
      '/StatusNotifierItem',
      'org.freedesktop.DBus.Properties.GetAll',
      'string:',
    )
    expect(properties).toContain('int32 1 int32 1 array of bytes [ ff 33 22 11 ]')
    expect(properties).toContain('string "正在运行"')
    const menu = (...args: string[]) => callFromOutside(name, '/Menu', ...args)
    const layout = await menu('com.canonical.dbusmenu.GetLayout', 'int32:0', 'int32:-1', 'array:string:')
    // Entries are numbered in reading order, and a submenu's follow their parent: 1, 2 and 3. The
    // separator takes no number from that row, and the underscore arrives doubled.
    expect(layout).toMatch(
      /int32 1 .*"a__b".*boolean false.*"separator".*int32 2 .*"More".*"submenu".*int32 3 .*"退出"/,
    )

    await callFromOutside(name, '/StatusNotifierItem', 'org.kde.StatusNotifierItem.Activate', 'int32:0', 'int32:0')
    // Entry 1 is disabled, so its click must leave no trace in `clicks`. Entry 3 sits in the
    // submenu and is reached by its id alone.
    for (const id of [1, 3]) {
      await menu('com.canonical.dbusmenu.Event', `int32:${id}`, 'string:clicked', 'variant:double:0', 'uint32:0')
    }
    expect(clicks).toEqual(['icon', '退出'])

    tray?.destroy()
    // Destroying the tray closes its connection, so nobody owns the name any more and the call
    // fails.
    await expect(menu('com.canonical.dbusmenu.AboutToShow', 'int32:0')).rejects.toThrow()
  })

  test('counts as gone with the panel, and returns with it', async () => {
    const panel = await playPanel(desktop.env)
    const tray = await linux.createTray('Example', icon)
    // Only the panel's connection ends. The tray's stays open, which lets the same object register
    // with the next panel and count as alive again.
    panel.bus.close()
    await eventually(() => expect(tray?.isDestroyed()).toBe(true))
    const { items } = await playPanel(desktop.env)
    await eventually(() => expect([tray?.isDestroyed(), items.length]).toEqual([false, 1]))
  })
})

describe('the file portal', () => {
  /** Without `code` it ends instead of answering. */
  async function aPortal(code?: number, uris: string[] = []) {
    const bus = await playService(desktop.env, 'org.freedesktop.portal.Desktop')
    const show = vi.fn<Method>(([, , options], { sender }) => {
      // The caller picks the token, so it can know the request's path before the call returns. It
      // needs to, as the response below is sent ahead of the returned path.
      const path = `/request/${(options as { handle_token: string }).handle_token}`
      const request = { path, interface: 'org.freedesktop.portal.Request' }
      // Put off so that the call can still return its path. If the call itself failed, the result
      // would be `undefined` instead of an empty list.
      if (code === undefined) setImmediate(() => bus.close())
      else bus.signal(request, 'Response', 'ua{sv}', [code, { uris: new Variant('as', uris) }], sender)
      return ['o', path]
    })
    // Both methods share one mock, so its calls form a single list in order, told apart by
    // `member`.
    bus.offer('/org/freedesktop/portal/desktop', { OpenFile: show, SaveFile: show })
    return show
  }

  test('is asked in its own words, and answers paths', async () => {
    // Only the first address names a file. It comes back decoded, and the web address is dropped.
    const show = await aPortal(0, ['file:///data/%E8%A1%A8%201.csv', 'https://example.org/a.csv'])
    const filters = [{ name: '表', extensions: ['csv'] }]
    const request = {
      kind: 'save',
      title: '导出',
      buttonLabel: '存',
      defaultPath: join(tmpdir(), '表.csv'),
      filters,
    } as const
    expect(await linux.showFileDialog(request, undefined)).toEqual(['/data/表 1.csv'])
    await linux.showFileDialog({ kind: 'folder', title: '上传', multiple: true }, undefined)

    // The default path is split into a name and a folder, the latter as bytes with a closing zero.
    // The extension is spelt with both cases of each letter, so `A.CSV` matches too.
    const saving = {
      accept_label: '存',
      current_name: '表.csv',
      current_folder: Buffer.from(`${tmpdir()}\0`),
      filters: [['表', [[0, '*.[cC][sS][vV]']]]],
    }
    // A loose match, since the options also carry the `handle_token` that the played portal reads.
    expect(show.mock.calls).toMatchObject([
      [['', '导出', saving], { member: 'SaveFile' }],
      [['', '上传', { directory: true, multiple: true }], { member: 'OpenFile' }],
    ])
  })

  test.each([
    ['is cancelled', 1],
    ['dies', undefined],
  ])('answers no paths when it %s', async (_name, code) => {
    // The cancelled answer carries a file as well, so the empty list must come from the code and
    // not from a lack of files.
    await aPortal(code, ['file:///a'])
    expect(await linux.showFileDialog({ kind: 'file', title: '' }, undefined)).toEqual([])
  })
})

describe('a notification', () => {
  const notifier = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }

  async function aNotification(capabilities: string[] = [], body = '') {
    const bus = await playService(desktop.env, notifier.interface)
    // Every notification gets the id 7, which the signals and the withdrawal below refer to.
    const Notify = vi.fn<Method>(() => ['u', 7])
    const CloseNotification = vi.fn<Method>()
    bus.offer(notifier.path, { GetCapabilities: () => ['as', capabilities], Notify, CloseNotification })
    const request = { appName: 'Example', icon: '/icon.png', title: 'Title', body, clicked: vi.fn(), closed: vi.fn() }
    await linux.showNotification(request)
    // The mock's first parameter is the list of the call's arguments, and the body is the fifth of
    // them.
    return { bus, request, sentBody: Notify.mock.calls[0]?.[0][4], CloseNotification }
  }

  // Markup is escaped only for a service that says it reads it; others would show the escapes as
  // text. The zero character goes in any case, as a bus string can't hold one.
  test.each([
    [['body-markup'], '<a href="x">A&B</a>', '&lt;a href="x"&gt;A&amp;B&lt;/a&gt;'],
    [[], '<b>A&B</b>', '<b>A&B</b>'],
    [[], 'a\0b', 'ab'],
  ])('for a service that can do %j, the text %j is sent as %j', async (capabilities, body, sent) => {
    expect((await aNotification(capabilities, body)).sentBody).toBe(sent)
  })

  test.each(['is dismissed', 'loses its service'])('ends when it %s, and takes no other’s click', async ending => {
    const { bus, request } = await aNotification()
    // The id 8 belongs to another notification. This is sent before the ending, so a click wrongly
    // taken would come ahead of `closed`.
    bus.signal(notifier, 'ActionInvoked', 'us', [8, 'default'])
    if (ending === 'is dismissed') bus.signal(notifier, 'NotificationClosed', 'uu', [7, 2])
    else bus.close()
    await eventually(() => expect(request.closed).toHaveBeenCalledOnce())
    expect(request.clicked).not.toHaveBeenCalled()
  })

  test('is withdrawn when the application ends', async () => {
    const { CloseNotification } = await aNotification()
    // The withdrawal has to be sent before the connections close, so the order inside `close`
    // matters here.
    linux.close()
    await eventually(() => expect(CloseNotification.mock.calls[0]?.[0]).toEqual([7]))
  })
})

test('the file manager is asked to select the file', async () => {
  const ShowItems = vi.fn<Method>()
  const manager = await playService(desktop.env, 'org.freedesktop.FileManager1')
  manager.offer('/org/freedesktop/FileManager1', { ShowItems })
  // Unencoded, the `#` would cut the address off and begin a fragment.
  await linux.showInFolder('/data/a #1.csv')
  expect(ShowItems.mock.calls[0]?.[0]).toEqual([['file:///data/a%20%231.csv'], ''])
})

test('power events come from the login manager and the screen saver, and from no stranger', async () => {
  const heard: string[] = []
  // Listening starts before either service is on the bus, so it must also work for a name that
  // gets its owner later.
  await linux.watchPower(event => heard.push(event))
  const source = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' }
  const login = await playService(desktop.env, 'org.freedesktop.login1')
  const stranger = await playService(desktop.env, 'org.example.Stranger')
  // The stranger copies the login manager's path and interface, and sends to everyone as well as
  // to single connections. Were it believed, an extra `shutdown` would spoil the exact lists
  // below.
  for (const to of [undefined, ':1.0', ':1.1']) stranger.signal(source, 'PrepareForShutdown', 'b', [true], to)

  const saver = await playService(desktop.env, 'org.gnome.ScreenSaver')
  saver.signal({ path: '/saver', interface: 'org.gnome.ScreenSaver' }, 'ActiveChanged', 'b', [true])
  // The two sources are heard over separate connections, with no fixed order between them. Waiting
  // here settles that `lock-screen` comes first.
  await eventually(() => expect(heard).toEqual(['lock-screen']))
  for (const before of [true, false]) login.signal(source, 'PrepareForSleep', 'b', [before])
  // The false one must tell nothing, so a single `shutdown` is expected from the two signals.
  for (const before of [false, true]) login.signal(source, 'PrepareForShutdown', 'b', [before])
  await eventually(() => expect(heard).toEqual(['lock-screen', 'suspend', 'resume', 'shutdown']))
})
