/*
 * Drives a real pointer on the virtual desktop, because dragging a window by its title bar is done
 * by the system and not by page events.
 */
import { expect, test } from 'vitest'
import { startJourney } from '../support/journeys/journey.ts'
import { xdotool } from '../support/machine/virtual-desktop.ts'

test('the title bar moves the window and leaves an open dialog alone, which a click further down closes', async () => {
  const journey = await startJourney()
  const { page } = journey
  const input = (...commands: (string | number)[]) => xdotool(journey.installation.desktop, ...commands)
  // %1 stands for the window that getactivewindow found, so x and y count from its corner.
  const pointAt = (x: number, y: number) => input('getactivewindow', 'mousemove', '--window', '%1', x, y)
  const windowLeft = () => page.evaluate(() => screenX)
  await page.getByText('《用户协议》').click()
  const dialog = page.getByRole('dialog')
  await dialog.evaluate(layer => Promise.all(layer.getAnimations().map(({ finished }) => finished)))
  const before = await windowLeft()

  await pointAt(300, 20)
  await input('mousedown', 1)
  // Each poll pushes the pointer 5 pixels further, until the window has followed.
  const moveOn = () => input('mousemove_relative', 5, 0).then(windowLeft)
  await expect.poll(moveOn, { timeout: 10_000 }).toBeGreaterThan(before)
  await input('mouseup', 1)
  expect(await dialog.count()).toBe(1)

  await pointAt(60, 400)
  await input('click', 1)
  await dialog.waitFor({ state: 'detached' })
})
