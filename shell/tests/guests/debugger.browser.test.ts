/*
 * Tests a guest's debugger from two sides: through Playwright, connected by a transport that
 * imitates a browser with a single page, and through protocol commands sent directly. The tests
 * that use `drive` work the page with Playwright and compare the outcome with what the guest and
 * the window report. The others check that navigation rules still hold under a debugger and that a
 * guest takes one debugger at a time. The shell is shared by all of them, so a test that changes
 * the window has to put it back.
 */
import { type ConnectOverCDPTransport, chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { GuestDebugger } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { nextEvent, recordEvents } from '../waiting.fixture.ts'
import { colourAt, load, TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

/** Shows Playwright one guest as the only page of a browser. */
async function drive(driver: GuestDebugger) {
  // A made-up session id under which Playwright knows the guest's main page. The driver doesn't
  // know it, so it is taken off commands on their way in and put on messages that come without a
  // session.
  const testPage = 'page'
  const transport: ConnectOverCDPTransport = {
    send: message => void answer(message as never),
    close: () => transport.onclose?.(),
  }
  const tell = (message: object) => transport.onmessage?.(message)

  async function asBrowser(method: string): Promise<unknown> {
    if (method === 'Browser.getVersion') return { product: 'Chrome/150', userAgent: 'Linux' }
    if (method !== 'Target.setAutoAttach') return {}
    const { targetInfo } = (await driver.send('Target.getTargetInfo')) as { targetInfo: object }
    // The target is announced as a page whatever type it reports, since Playwright makes a page
    // only of targets of that type. The event goes out before the command is answered.
    tell({
      method: 'Target.attachedToTarget',
      params: { sessionId: testPage, targetInfo: { ...targetInfo, type: 'page' } },
    })
    return {}
  }

  async function answer({
    id,
    method,
    params,
    sessionId,
  }: {
    id: number
    method: string
    params: never
    sessionId?: string
  }) {
    // Commands for the main page go to the driver without a session, while ids of other sessions,
    // such as those of frames, pass unchanged.
    const result = sessionId
      ? driver.send(method, params, sessionId === testPage ? undefined : sessionId)
      : asBrowser(method)
    // A failure goes back as a protocol error under the same id, so that the Playwright call
    // rejects instead of waiting for ever.
    await result.then(
      result => tell({ id, sessionId, result }),
      ({ message }) => tell({ id, sessionId, error: { code: -32000, message } }),
    )
  }

  // The listener is in place before Playwright connects, so that events caused by its first
  // commands aren't lost.
  driver.events.on('message', (method, params, sessionId = testPage) => tell({ method, params, sessionId }))
  const browser = await chromium.connectOverCDP(transport)
  onTestFinished(() => browser.close())
  return browser.contexts()[0]?.pages()[0] ?? expect.unreachable()
}

test('an automation library drives a hidden guest: frames, keys, dialogs, pictures and reloading', async () => {
  const inner = web.page(`<button onclick="textContent = 'Pressed'">Inside</button>`, 'b')
  const url = web.page(`<button onclick="document.title = prompt('Name?')">Ask</button>
    <label>Text <input></label><iframe src="${inner}"></iframe>`)
  const asked = deferred<AbortSignal>()
  // This rule never answers, so the title can become 'Bea' only through the debugger's answer. Its
  // signal is kept to check that the question is withdrawn once that answer has come.
  const guest = await guests.open(web.page(), {
    answerDialog: (_question, _guest, signal) => new Promise(() => asked.resolve(signal)),
  })
  const windowEvents = recordEvents(running.window.events, 'navigation')
  const page = await drive(await guest.attachDebugger())
  page.on('dialog', dialog => void dialog.accept('Bea'))

  await page.goto(url)
  await page.getByLabel('Text').fill('p5')
  // The key is added to the filled text, 'p5' and '3' making the 'p53' expected below.
  await page.keyboard.press('3')
  await page.frameLocator('iframe').getByRole('button').click()
  await page.getByRole('button', { name: 'Ask' }).click()

  await titleBecomes(guest, 'Bea')
  expect((await asked.promise).aborted).toBe(true)
  expect(await page.getByLabel('Text').inputValue()).toBe('p53')
  expect(await page.frameLocator('iframe').getByRole('button').textContent()).toBe('Pressed')
  expect((await page.screenshot()).length).toBeGreaterThan(0)
  await page.reload()
  await page.goBack()
  expect(windowEvents).toEqual([])
})

test.each([1, 1.5])('at zoom %d, pictures of the page, the view and an element show what lies there', async zoom => {
  // Three bands of 900 px make a page 2700 px high, whose colour changes at 900 and 1800.
  const band = (colour: string) => `<div id="${colour}" style="height: 900px; background: ${colour}"></div>`
  const guest = await guests.open(web.page(`<body style="margin: 0">${['red', 'lime', 'blue'].map(band).join('')}`))
  guest.setZoom(zoom)
  const page = await drive(await guest.attachDebugger())
  await expect.poll(() => guest.evaluate('devicePixelRatio')).toBe(zoom)
  await guest.evaluate('scrollTo(0, 800)')
  // Turns positions in the page into pixels of the picture: at zoom 1.5, 902 is read at 1353, just
  // below the border at 1350.
  const coloursAt = (png: Uint8Array, ...tops: number[]) =>
    Promise.all(tops.map(top => colourAt(png, 10, Math.floor(top * zoom))))

  expect(await coloursAt(await page.screenshot({ fullPage: true }), 0, 898, 902, 1802, 2698)).toEqual([
    '#ff0000',
    '#ff0000',
    '#00ff00',
    '#0000ff',
    '#0000ff',
  ])
  // The page is scrolled to 800, so the border at 900 lies 100 px down the view: 98 is still red
  // and 102 is lime.
  expect(await coloursAt(await page.screenshot(), 98, 102)).toEqual(['#ff0000', '#00ff00'])
  expect(await guest.evaluate('Math.round(scrollY)')).toBe(800)
  expect(await coloursAt(await page.locator('#blue').screenshot(), 2, 898)).toEqual(['#0000ff', '#0000ff'])
})

test.each([1, 1.5])('at zoom %d, frames within frames are clicked while the window stays minimised', async zoom => {
  // Each level comes from a site of its own, and the gap, margins and border shift each frame
  // against the one around it. The click meets the button only if all these offsets are added up.
  const gap = '<div style="height: 1200px"></div>'
  const inner = web.page(`<button style="margin: 40px" onclick="textContent = 'Pressed'">Inside</button>`, 'c')
  const middle = web.page(`<iframe style="margin: 30px; border: 9px solid" src="${inner}"></iframe>`, 'b')
  const guest = await guests.open(web.page())
  guest.setZoom(zoom)
  const page = await drive(await guest.attachDebugger())
  running.window.minimize()
  onTestFinished(() => running.window.restore())

  await page.goto(web.page(`${gap}<iframe width="500" height="300" src="${middle}"></iframe>`))
  await page.bringToFront()
  const button = page.frameLocator('iframe').frameLocator('iframe').getByRole('button')
  await button.click()

  expect(await button.textContent()).toBe('Pressed')
  expect(running.window.isMinimized()).toBe(true)
})

test('a debugger gets past neither the rules nor the schemes', async () => {
  const refused = web.page()
  const guest = await guests.open(web.page('<title>Old</title>'), { allowNavigation: ({ url }) => url !== refused })
  const driver = await guest.attachDebugger()

  for (const url of ['file:///etc/hostname', 'chrome://version', `view-source:${refused}`, 'data:text/html,Text']) {
    await expect(driver.send('Page.navigate', { url })).rejects.toThrow("can't be sent")
    expect(() => guest.load(url)).toThrow("can't be sent")
  }
  // Turning off the interception of requests through the debugger must not turn off the guest's
  // rule: the refused address still fails, and the old page stays.
  await driver.send('Fetch.disable')
  expect(await driver.send('Page.navigate', { url: refused })).toMatchObject({ errorText: 'net::ERR_ABORTED' })
  expect(await guest.evaluate('document.title')).toBe('Old')
})

test('one debugger at a time; detaching ends its calls, undoes what it set and frees the guest at once', async () => {
  const guest = await guests.open(web.page())
  const first = await guest.attachDebugger()
  await expect(guest.attachDebugger()).rejects.toThrow('already attached')
  await first.send('Page.enable')
  await first.send('Page.addScriptToEvaluateOnNewDocument', { source: 'laid = true' })
  // The promise never settles, so only detaching can end this call.
  const endless = first.send('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true })

  first.detach()
  // Asked for in the same turn as `detach`, without waiting, since the guest has to be free at
  // once.
  const second = guest.attachDebugger()

  await expect(endless).rejects.toThrow('gone')
  await expect(first.send('Page.enable')).rejects.toThrow("isn't attached")
  const detached = nextEvent((await second).events, 'detached')
  // Had the first debugger's script outlived it, `laid` would be true here and the title
  // 'boolean'.
  await load(guest, web.page('<script>document.title = typeof laid</script>'))
  expect(guest.state.title).toBe('undefined')
  guest.close()
  await detached
})
