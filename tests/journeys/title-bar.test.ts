import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { startJourney } from '../support/journeys/journey.ts'

test('the title bar moves the window and leaves an open dialog alone, which a click further down closes', async () => {
  const journey = await startJourney()
  const { page } = journey
  const xdotool = (command: string) => promisify(execFile)('xdotool', command.split(' '), journey.installation.desktop)
  const pointAt = (x: number, y: number) => xdotool(`getactivewindow mousemove --window %1 ${x} ${y}`)
  const windowLeft = () => page.evaluate(() => screenX)
  await page.getByText('《用户协议》').click()
  const dialog = page.getByRole('dialog')
  await dialog.evaluate(layer => Promise.all(layer.getAnimations().map(({ finished }) => finished)))
  const before = await windowLeft()

  await pointAt(300, 20)
  await xdotool('mousedown 1')
  const moveOn = () => xdotool('mousemove_relative 5 0').then(windowLeft)
  await expect.poll(moveOn, { timeout: 10_000 }).toBeGreaterThan(before)
  await xdotool('mouseup 1')
  expect(await dialog.count()).toBe(1)

  await pointAt(60, 400)
  await xdotool('click 1')
  await dialog.waitFor({ state: 'detached' })
})
