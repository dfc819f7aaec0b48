/*
 * These tests drive a quit through the fake shell and check the order in which the application and
 * its window speak. The helper puts the names of application and window events into one shared
 * list, so the order between the two can be compared.
 */
import { expect, test } from 'vitest'
import { FakeShell } from '../fake-shell.fixture.ts'

function anApplication() {
  const shell = new FakeShell()
  const window = shell.createWindow({ width: 1, height: 1, minWidth: 1, minHeight: 1, preload: '' })
  const heard: string[] = []
  for (const name of ['before-quit', 'will-quit', 'window-all-closed'] as const) {
    shell.app.events.on(name, () => heard.push(name))
  }
  for (const name of ['close', 'closed'] as const) window.events.on(name, () => heard.push(name))
  return { shell, app: shell.app, window, heard }
}

test('a quit asks, closes the window and ends once', async () => {
  const { shell, app, heard } = anApplication()
  app.relaunch(['--again'])
  app.quit()
  app.quit()
  // The first quit has already ended the application with code 0, and this 3 must not replace it.
  app.exit(3)
  // ApplicationLife emits `window-all-closed` from a microtask, so one turn has to pass before its
  // absence proves anything.
  await Promise.resolve()
  expect(heard).toEqual(['before-quit', 'close', 'closed', 'will-quit'])
  expect(shell.ending).toEqual({ code: 0, relaunchArgs: ['--again'] })
})

test.each(['before-quit', 'close'])('a quit that is prevented at %s can be tried again', step => {
  const { shell, app, window } = anApplication()
  const allow =
    step === 'close'
      ? window.events.on('close', event => event.preventDefault())
      : app.events.on('before-quit', event => event.preventDefault())
  app.quit()
  expect(shell.ending).toBeUndefined()
  expect(window.isDestroyed()).toBe(false)
  // Removes the preventing listener, so the second quit meets no objection.
  allow()
  app.quit()
  expect(shell.ending?.code).toBe(0)
})

test('closing the window ends nothing by itself', async () => {
  const { shell, window, heard } = anApplication()
  window.close()
  await Promise.resolve()
  expect(heard).toEqual(['close', 'closed', 'window-all-closed'])
  expect(shell.ending).toBeUndefined()
})
