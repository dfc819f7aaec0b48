import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { selfSignedCertificate } from '../../../tests/support/samples/self-signed-certificate.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { colourAt, load, TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

test('a load tells its steps in order, with status, title and favicons', async () => {
  const url = web.page('<title>First</title><link rel="shortcut icon" href="/icon.png">')
  const guest = (await guests.partition()).createGuest()
  const steps = ['navigation-started', 'navigated', 'title', 'favicons', 'dom-ready', 'loaded'] as const
  const heard = recordEvents(guest.events, ...steps, 'load-failed', 'navigated-in-page')
  const nextDocument = () => Promise.all([nextEvent(guest.events, 'navigated'), nextEvent(guest.events, 'favicons')])
  const told = nextDocument()

  await load(guest, web.redirect(url))

  expect(heard).toEqual(steps)
  expect(await told).toEqual([[{ url, status: 200 }], [[`${web.origin()}/icon.png`]]])
  await eventually(() => expect(guest.state.loading).toBe(false))
  expect(guest.state).toEqual({ url, title: 'First', loading: false, canGoBack: false, canGoForward: false, zoom: 1 })

  await guest.evaluate(`document.title = 'Second'`)
  await titleBecomes(guest, 'Second')
  const missing = nextDocument()
  guest.load(`${web.origin()}/missing`)
  expect(await missing).toMatchObject([[{ status: 404 }], [[`${web.origin()}/favicon.ico`]]])
})

test('a file without a title goes by its name', async () => {
  const guest = await guests.open(`${web.origin()}/missing/%E8%AE%BA%E6%96%87.pdf`)
  await titleBecomes(guest, '论文.pdf')
})

test('web sites see an ordinary browser', async () => {
  const url = web.page()
  const guest = await guests.open(url)
  const { version, userAgent } = await running.shell.guests.engine()

  expect(await guest.evaluate('navigator.webdriver')).toBe(false)
  expect(web.requestFor(url)?.headers['user-agent']).toBe(userAgent)
  expect(web.requestFor(url)?.headers['sec-ch-ua']).toContain(`v="${Number.parseInt(version, 10)}"`)
  expect(web.requestFor(url)?.headers['sec-ch-ua']).not.toMatch(/frame/i)
})

test('history, reloading and moves within a page concern the guest and never the window', async () => {
  const first = web.page()
  const second = web.page('', 'b')
  const guest = await guests.open(first)
  const windowEvents = recordEvents(running.window.events, 'navigation')
  const stateBecomes = (state: object) => eventually(() => expect(guest.state).toMatchObject(state))

  await load(guest, second)
  await stateBecomes({ url: second, canGoBack: true, canGoForward: false })
  guest.goBack()
  await stateBecomes({ url: first, canGoBack: false, canGoForward: true })
  guest.goForward()
  await stateBecomes({ url: second, loading: false })
  guest.reload()
  expect(await nextEvent(guest.events, 'navigated')).toEqual([{ url: second, status: 200 }])

  const moved = nextEvent(guest.events, 'navigated-in-page')
  await guest.evaluate(`location.hash = 'part'`)
  expect(await moved).toEqual([{ url: `${second}#part`, isMainFrame: true }])
  expect(guest.state.url).toBe(`${second}#part`)
  await load(guest, 'about:blank')
  expect(guest.state.url).toBe('about:blank')
  expect(windowEvents).toEqual([])
})

test('stopping a load is no failure, and the old page stays', async () => {
  const guest = await guests.open(web.page('<title>Old</title>'))
  const heard = recordEvents(guest.events, 'navigated', 'load-failed')

  guest.load(web.route(() => {}))
  await nextEvent(guest.events, 'navigation-started')
  expect(guest.state.loading).toBe(true)
  guest.stop()

  await eventually(() => expect(guest.state.loading).toBe(false))
  expect(await guest.evaluate('document.title')).toBe('Old')
  expect(heard).toEqual([])
})

async function siteWithoutTrust(): Promise<string> {
  const server = createServer(selfSignedCertificate(), (_request, response) => response.end('<title>Reached</title>'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

test.each([
  ['a connection that ends', -324, () => web.route(request => request.socket.end())],
  [
    'endless redirects',
    -310,
    () => web.route((request, response) => response.writeHead(302, { location: request.url }).end()),
  ],
  ['a certificate that nobody trusts', -202, siteWithoutTrust],
])('%s fails with %d, and the guest goes on', async (_case, code, address) => {
  const url = await address()
  const guest = (await guests.partition()).createGuest()
  const heard = recordEvents(guest.events, 'navigation-started', 'navigated', 'loaded', 'load-failed')

  guest.load(url)

  expect(await nextEvent(guest.events, 'load-failed')).toMatchObject([{ url, code }])
  await eventually(() => expect(guest.state).toMatchObject({ url, loading: false }))
  await load(guest, web.page())
  // Chromium may try the lost connection again after a second, and fail once more.
  expect(heard.slice(0, 2)).toEqual(['navigation-started', 'load-failed'])
  expect(heard.slice(-3)).toEqual(['navigation-started', 'navigated', 'loaded'])
})

test('a certificate that has failed cannot be waved through', async () => {
  const guest = (await guests.partition()).createGuest()
  guest.load(await siteWithoutTrust())

  await eventually(async () => expect(await guest.evaluate('document.body.innerText')).toContain('ERR_CERT'))

  expect(await guest.evaluate(`document.querySelector('#proceed-link')?.id`)).toBeUndefined()
})

test('a script sees the document, but not the variables of the page or of the shell', async () => {
  const guest = await guests.open(web.page('<p>Text</p><script>ofPage = 1; JSON.stringify = null</script>'))

  expect(await guest.evaluate(`kept = 7; Promise.resolve({ text: document.querySelector('p').textContent })`)).toEqual({
    text: 'Text',
  })
  expect(await guest.evaluate('[kept, typeof ofPage, typeof reportToShell]')).toEqual([7, 'undefined', 'undefined'])
  await expect(guest.evaluate('missing()')).rejects.toThrow('missing is not defined')
})

test('the preload runs ahead of the scripts of each frame', async () => {
  const inner = web.page('<script>parent.postMessage(laid, "*")</script>', 'b')
  const outer = `<script>const own = laid; onmessage = ({ data }) => document.title = own + data</script>`
  const guest = await guests.open(web.page(`${outer}<iframe src="${inner}"></iframe>`), {
    preload: 'globalThis.laid = location.hostname[0]',
  })

  await titleBecomes(guest, 'ab')
})

test("zoom is one guest's own, and lasts through its documents", async () => {
  const partition = await guests.partition()
  const [zoomed, other] = await Promise.all([
    guests.openIn(partition, web.page()),
    guests.openIn(partition, web.page()),
  ])
  const isZoomed = () => eventually(async () => expect(await zoomed.evaluate('devicePixelRatio')).toBe(1.5))

  zoomed.setZoom(1.5)
  await isZoomed()
  expect(await other.evaluate('devicePixelRatio')).toBe(1)
  await load(zoomed, web.page('', 'b'))
  await isZoomed()
  expect(await running.inPage(() => devicePixelRatio)).toBe(1)
})

test('a search counts through all frames, steps both ways and brings its match into view', async () => {
  const frame = `<iframe src="${web.page('p53 (x)', 'b')}"></iframe>`
  const body = `<p>P<i>5</i>3</p><p hidden>p53</p><p>p5</p><p>3</p>${frame}<p style="margin-top: 3000px">p53</p>`
  const guest = await guests.open(web.page(body))
  const ordinal = async (options: object) => (await guest.find('p53', options)).activeMatchOrdinal

  expect(await guest.find('p53')).toEqual({ matches: 3, activeMatchOrdinal: 1 })
  expect(await ordinal({ next: true })).toBe(2)
  expect(await guest.evaluate('scrollY')).toBeGreaterThan(2000)
  expect(await ordinal({ next: true })).toBe(3)
  expect(await ordinal({ next: true })).toBe(1)
  expect(await ordinal({ next: true, backwards: true })).toBe(3)
  expect(await guest.find('(x)')).toEqual({ matches: 1, activeMatchOrdinal: 1 })

  await guest.find('p53')
  expect(await guest.evaluate('CSS.highlights.size')).toBe(2)
  expect(await guest.find('')).toEqual({ matches: 0, activeMatchOrdinal: 0 })
  expect(await guest.evaluate('CSS.highlights.size')).toBe(0)
})

test('a hidden guest gives a picture of all of it, even where it is larger than the window', async () => {
  const corner = '<div style="position: fixed; right: 0; bottom: 0; width: 20px; height: 20px; background: #00f"></div>'
  const guest = await guests.open(web.page(`<body style="background: #f00">${corner}`))

  const png = await guest.capture()

  expect(await colourAt(png, 5, 5)).toBe('#ff0000')
  expect(await colourAt(png, 995, 695)).toBe('#0000ff')
})

test('a guest is printed to a PDF as it stands', async () => {
  const guest = await guests.open(web.page('<title>As served</title><p>Text'))
  await guest.evaluate(`document.title = 'As changed'`)
  // The agent's commands can write among the temporary files, and would get their libraries into the printer.
  vi.stubEnv('TMPDIR', '/nowhere')
  onTestFinished(() => void vi.unstubAllEnvs())

  const pdf = Buffer.from(await guest.printToPdf()).toString('latin1')

  expect(pdf).toMatch(/^%PDF-/)
  expect(pdf).toContain('As changed')
})

test('a guest that shows a PDF gives the file itself', async () => {
  const file = '%PDF-1.4\n%%EOF\n'
  const guest = await guests.open(web.file('application/pdf', file))

  expect(Buffer.from(await guest.printToPdf()).toString('latin1')).toBe(file)
})

test("a resource is fetched with the page's cookies, within the limit and the rules", async () => {
  const bytes = Uint8Array.from({ length: 300_000 }, (_byte, at) => at)
  const icon = web.file('image/png', bytes)
  const refused = web.file('image/png', '')
  const guest = await guests.open(web.page(`<script>document.cookie = 'who=me'</script>`), {
    allowRequest: ({ url }) => url !== refused,
  })

  const { status, type, body } = await guest.fetch(icon, bytes.length)

  expect(status).toBe(200)
  expect(type).toBe('image/png')
  expect(Buffer.compare(body, bytes)).toBe(0)
  expect(web.requestFor(icon)?.headers.cookie).toBe('who=me')
  expect(await guest.fetch(`${web.origin()}/missing`, 100)).toMatchObject({ status: 404 })
  await expect(guest.fetch(icon, bytes.length - 1)).rejects.toThrow('more than')
  for (const url of [refused, 'file:///etc/hostname']) await expect(guest.fetch(url, 100)).rejects.toThrow('refuse')
})
