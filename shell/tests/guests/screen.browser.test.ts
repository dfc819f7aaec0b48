/*
 * Checks guests against the real window: which pixels they cover, when pictures can be taken, full
 * screen and printing. The shell's page is green and the guest in the first test is red, so the
 * colour at one point tells which of them is visible there. Changes to the window take effect some
 * time later, so most outcomes are polled with `eventually`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, recordEvents } from '../waiting.fixture.ts'
import { area, fill, TestGuests } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell({ body: '<body style="background: #00ff00">' })
const guests = new TestGuests(running)
const web = new TestWeb()

test('a guest covers exactly its bounds while it is shown, and goes on drawing while it is hidden', async () => {
  const guest = await guests.open(web.page('<body style="background: #ff0000">'))
  const centre = () => guests.colourOnScreen(area.x + 100, area.y + 100)
  expect(await centre()).toBe('#00ff00')
  // Waits for twenty frames before the guest is ever shown. If a hidden guest stopped drawing, the
  // callbacks would not come and the evaluation would not finish.
  await guest.evaluate('(async () => { for (let n = 0; n < 20; n++) await new Promise(requestAnimationFrame) })()')

  await guests.show(guest)
  await eventually(async () => expect(await centre()).toBe('#ff0000'))
  const right = area.x + area.width
  // `x + width` is the first column outside the guest, so the pixel at -1 is still red and the one
  // at 0 is already green.
  expect(await Promise.all([-1, 0].map(by => guests.colourOnScreen(right + by, 200)))).toEqual(['#ff0000', '#00ff00'])

  // A width of 0 takes the guest off the screen, yet its page keeps the former `innerWidth` and is
  // not laid out anew.
  guest.setBounds({ ...area, width: 0 })
  await eventually(async () => expect(await centre()).toBe('#00ff00'))
  expect(await guest.evaluate('innerWidth')).toBe(area.width)
})

test('a picture is refused while the window is minimised, and there again afterwards', async () => {
  const guest = await guests.open(web.page())

  running.window.minimize()
  await expect(guest.capture()).rejects.toThrow('minimised')
  await expect((await guest.attachDebugger()).send('Page.captureScreenshot')).rejects.toThrow('minimised')
  running.window.restore()

  expect((await guest.capture()).length).toBeGreaterThan(0)
})

test('a guest fills the screen when the rule allows it', async () => {
  const url = web.page(`<button ${fill} onclick="requestFullscreen()"></button>`)
  const guest = await guests.open(url, { allowPermission: ({ permission }) => permission === 'fullscreen' })
  await guests.show(guest)

  // Browsers grant `requestFullscreen` only after a user's gesture, so the button is clicked
  // instead of calling it through `evaluate`.
  await guests.click(guest)
  await eventually(async () => expect(await guest.evaluate('innerWidth === screen.width')).toBe(true))

  await guest.evaluate('document.exitFullscreen()')
  await eventually(() => expect(running.window.contentSize().width).toBeLessThan(1000))
})

test("printing opens Chromium's dialog, and the page that waits for it is not taken to hang", async () => {
  // Must come before the guest opens, so that intervals started for it are fake and the minute
  // below passes at once. `setTimeout` stays real.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const guest = await guests.open(web.page('Text'))
  const heard = recordEvents(guest.events, 'unresponsive')
  const isOpen = async () => {
    // The dialog shows up as a browser target of its own. Each poll attaches and detaches again,
    // so no session piles up.
    const driver = await guest.attachDebugger()
    const { targetInfos } = (await driver.send('Target.getTargets')) as { targetInfos: { url: string }[] }
    driver.detach()
    return targetInfos.some(({ url }) => url.startsWith('chrome://print'))
  }

  guest.print()

  await eventually(async () => expect(await isOpen()).toBe(true))
  vi.advanceTimersByTime(60_000)
  expect(heard).toEqual([])
})
