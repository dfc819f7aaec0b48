import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { aRunningCore } from '../desktop-core.fixture.ts'

test.each([
  [true, { visible: false, minimized: false }],
  [false, { visible: true, minimized: true }],
])('with a tray: %s, closing leaves the window %j until a second start brings it back', async (canRestore, away) => {
  const { shell, presence } = await aRunningCore({ canRestore })

  shell.window.close()
  expect(presence.presence()).toEqual({ phase: 'running', focused: false, ...away })

  shell.app.events.emit('second-instance')
  expect(presence.presence()).toEqual({ phase: 'running', visible: true, minimized: false, focused: true })
})

test.each([
  ['nothing', false],
  ['a click on the dock', true],
])('macOS leaves full screen before it hides; with %s in between the window is visible: %s', async (_, shown) => {
  const { shell, presence } = await aRunningCore({ platform: 'darwin' })
  shell.window.setFullScreen(true)
  shell.window.changesFullScreenAtOnce = false

  shell.window.close()
  shell.window.finishFullScreen(false)
  expect(presence.presence().visible).toBe(true)
  if (shown) shell.app.events.emit('activate')
  await nextTurn()

  expect(presence.presence().visible).toBe(shown)
  expect(shell.messages.pushed('vrd:window-fullscreen')).toEqual([[false], [true], [false]])
})

test.each([
  ['HTTPS://Example.org/ä', ['https://example.org/%C3%A4']],
  ['https://user:secret@example.org/', []],
  ['file:///etc/passwd', []],
  ['not an address', []],
])('the menu of the link %s opens %j', async (url, opened) => {
  const { shell } = await aRunningCore()

  shell.window.events.emit('link-context-menu', { url, x: 1, y: 2 })
  shell.popups[0]?.choose('在系统浏览器打开')

  expect(shell.callsOf('system.openExternal').flat()).toEqual(opened)
})
