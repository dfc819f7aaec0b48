/*
 * Checks from inside and outside the page that its contents stay cut off from the network, from
 * other documents and from the shell's own channel. Requests to the loopback server are made from
 * the test's process, with headers that a page couldn't choose; the rest runs as page script or as
 * real mouse and keyboard input. Most tests try everything first and then look at what was
 * recorded, so an empty list is the wanted result. All share one window, which must therefore
 * still show the start page after each test.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, get, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { WebSocket as NodeSocket } from 'ws'
import { Addresses } from '../pages/addresses.ts'
import { sharedShell, startUrl } from './running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from './waiting.fixture.ts'

declare const api: { echo(value: unknown): Promise<unknown> }

/**
 * The link's padding begins at 100, 100 and is 40 wide, so the point 140, 140 used below lies on
 * it.
 */
const app = sharedShell({
  preload: `globalThis.api = Object.freeze({ echo: value => pageLink.invoke('echo', value) })`,
  body: `<a href="https://example.org/" style="position: fixed; inset: 100px auto auto 100px; padding: 40px">Away</a>
    <textarea autofocus></textarea><iframe src="/frame.html"></iframe>`,
  // Any other address would load without trouble, so an attempt to leave that got through would
  // show in the page's path instead of failing unnoticed.
  pages: () => ({ status: 200, type: 'text/html', body: 'Another page' }),
})

describe('the loopback server', () => {
  async function whatOthersCanLearn() {
    const commandLine = await readFile(`/proc/${await app.chromiumPid()}/cmdline`, 'utf8')
    const secret = await readFile(join(app.options.userDataFolder, 'chromium/page-secret'), 'utf8')
    // A command line can usually be read by other users of a Linux machine, so the secret must not
    // appear in it.
    expect(commandLine).not.toContain(secret)
    const addresses = new Addresses(app.options, secret)
    return { port: Number(commandLine.match(/127\.0\.0\.1:(\d+)/)?.[1]), addresses, secret }
  }

  test('answers only who knows the profile’s secret and is no web page', async () => {
    const { port, addresses, secret } = await whatOthersCanLearn()
    // This set is accepted as it stands. Each change below is spread over it and replaces a single
    // header, so every 403 is owed to that one header.
    const own = { host: addresses.serverHost, 'sec-fetch-site': 'none', 'sec-fetch-mode': 'no-cors' }
    // Without an agent each request has a connection of its own, and resume drops the body unread
    // so that the connection can finish.
    const ask = async (headers: OutgoingHttpHeaders): Promise<IncomingMessage> =>
      (await once(get({ host: '127.0.0.1', port, path: '/index.html', headers, agent: false }), 'response'))[0].resume()

    expect((await ask(own)).statusCode).toBe(200)
    for (const change of [
      { host: `127.0.0.1:${port}` },
      { host: addresses.serverHost.replace(secret, '0'.repeat(secret.length)) },
      { 'sec-fetch-site': 'cross-site' },
      { 'sec-fetch-mode': 'navigate' },
    ]) {
      const { statusCode, rawHeaders } = await ask({ ...own, ...change })
      expect(statusCode).toBe(403)
      // rawHeaders lists names and values in turn; joined, they are searched in one go. A refusal
      // must not give away what the caller failed to know.
      expect(rawHeaders.join().includes(secret)).toBe(false)
    }
  })

  test('takes no socket without the secret of this run', async () => {
    const { port, addresses } = await whatOthersCanLearn()
    const headers = { host: addresses.serverHost, origin: addresses.origin }
    // Host and origin are right, and just the path is a random guess. The server cuts the
    // connection without an answer, which the client reports as a hang-up.
    const socket = new NodeSocket(`ws://127.0.0.1:${port}/${crypto.randomUUID()}`, { headers })
    await expect(once(socket, 'open')).rejects.toThrow('hang up')
  })
})

test('the window reaches no network', async () => {
  const site = createServer((_request, response) => response.end()).listen(0, '127.0.0.1')
  onTestFinished(() => void site.close())
  await once(site, 'listening')
  const connections: unknown[] = []
  // The connection alone counts, whether or not a request follows. It is destroyed at once, so an
  // attempt that got through fails in the page too, and the list is what tells the difference.
  site.on('connection', socket => connections.push(socket.destroy()))

  await app.inPage(
    async (host: string) => {
      const failure = (target: EventTarget) => new Promise(resolve => target.addEventListener('error', resolve))
      document.head.append(
        Object.assign(document.createElement('link'), { rel: 'preconnect', href: `https://${host}` }),
      )
      // The relay is asked for over TCP because the server here listens on TCP and would never
      // notice a UDP packet.
      const relay = { urls: `turn:${host}?transport=tcp`, username: 'name', credential: 'word' }
      const peer = new RTCPeerConnection({ iceServers: [relay] })
      // Without a channel there would be nothing to negotiate, and no candidates would be
      // gathered.
      peer.createDataChannel('out')
      // Waits until each attempt has run its course; a null candidate marks the end of the
      // gathering. The preconnect has no end to wait for, so it goes first and has the time of the
      // others.
      await Promise.all([
        new Promise(resolve => peer.addEventListener('icecandidate', ({ candidate }) => candidate || resolve(null))),
        peer.setLocalDescription(),
        ...['http', 'https'].map(scheme => fetch(`${scheme}://${host}/`).catch(() => {})),
        ...['ws', 'wss'].map(scheme => failure(new WebSocket(`${scheme}://${host}/`))),
        failure(Object.assign(new Image(), { src: `https://${host}/a.png` })),
      ])
    },
    `127.0.0.1:${(site.address() as AddressInfo).port}`,
  )
  expect(connections).toEqual([])
})

test('scripts can neither lead the window away nor open another', async () => {
  const heard = recordEvents(app.window.events, 'navigation', 'close')
  await app.inPage(async () => {
    const anchor = (href: string, target = '') => Object.assign(document.createElement('a'), { href, target })
    const attempts = [
      () => location.assign('https://example.org/'),
      () => location.assign('/other.html'),
      () => location.assign('#place'),
      () => history.pushState(null, '', '/route'),
      () => open('https://example.org/'),
      () => document.body.appendChild(anchor('/other.html', '_blank')).click(),
      // Outside the document no listener hears the click, and the main process must close the window that it opens.
      () => anchor('https://example.org/', '_blank').click(),
    ]
    for (const attempt of attempts) {
      attempt()
      // A frame passes between attempts, so that one has begun to act before the next could
      // replace it.
      await new Promise(requestAnimationFrame)
    }
  })
  // The dot matches any title, so this counts every titled window on the screen. A new one may
  // show for a moment before it is closed, hence the wait.
  await eventually(async () => expect(await app.windowsOnScreen('.')).toHaveLength(1))
  // The fragment and the pushed route must have left no trace either, though neither loads a
  // document.
  expect(await app.inPage(() => location.pathname + location.hash)).toBe('/index.html')
  expect(app.window.url).toBe(startUrl)
  expect(heard).toEqual([])
})

test('the user’s clicks and the browser’s shortcuts lead nowhere, while editing keys work', async () => {
  const heard = recordEvents(app.window.events, 'navigation', 'close', 'enter-full-screen')
  await app.inPage(() => addEventListener('keyup', () => document.body.classList.add('released')))
  await eventually(() => expect(app.window.isFocused()).toBe(true))
  await app.pointAt(140, 140)
  // Releasing ctrl is the last input of the row, so when the page hears it, the clicks before it
  // have been delivered. Button 4 is the wheel turned up, which together with ctrl would zoom.
  await app.xdotool('click', 1, 'click', 2, 'keydown', 'ctrl', 'click', 1, 'click', 4, 'keyup', 'ctrl')
  // A click that arrived later would take the focus from the field.
  await eventually(async () => expect(await app.inPage(() => document.body.className)).toBe('released'))
  await app.inPage(() => {
    const field = document.querySelector('textarea')
    // A key already spent when it reaches the field overwrites the text, which makes the final
    // comparison fail. Stopping it here also keeps it from listeners further up, so the shell
    // can't depend on those.
    field?.addEventListener('keydown', event => {
      if (event.defaultPrevented) field.value = 'The page got a spent key'
      event.stopPropagation()
    })
    // F5 is stopped on its way down, before the field sees it, and must still not reload.
    document.addEventListener('keydown', event => event.key === 'F5' && event.stopPropagation(), true)
    field?.focus()
  })
  // Types a, selects and copies it, then puts the caret behind it. Pasting adds another a and the
  // last key a b, which makes aab. A reload in between would have emptied the field.
  await app.pressKeys('a', 'ctrl+a', 'ctrl+c', 'End')
  await app.pressKeys('ctrl+n', 'ctrl+t', 'ctrl+w', 'ctrl+p', 'ctrl+shift+i', 'ctrl+plus', 'F5', 'F11', 'shift+Escape')
  await app.pressKeys('ctrl+v', 'b')
  await eventually(async () => expect(await app.inPage(() => document.querySelector('textarea')?.value)).toBe('aab'))
  // Neither ctrl with the wheel nor ctrl+plus has zoomed the page.
  expect(await app.inPage(() => devicePixelRatio)).toBe(1)
  expect(heard).toEqual([])
  expect(await app.windowsOnScreen('.')).toHaveLength(1)
})

test('a right click on a link is told to the application', async () => {
  const menu = nextEvent(app.window.events, 'link-context-menu')
  await app.pointAt(140, 140)
  await app.xdotool('click', 3)
  expect(await menu).toEqual([{ url: 'https://example.org/', x: 140, y: 140 }])
})

test('frames get no preload, and the shell leaves no names in the page', async () => {
  const names = await app.inPage(() => {
    // The in operator also finds inherited and non-enumerable names, which a list of keys would
    // leave out.
    const has = (scope: object | undefined) =>
      ['api', 'pageLink', 'script', 'reportToShell'].filter(name => name in (scope ?? {}))
    return [has(window), has(frames[0])]
  })
  expect(names).toEqual([['api'], []])
})

test('patching the built-ins gives a page neither the socket nor another channel', async () => {
  const forged: unknown[] = []
  // The socket that replaces a cut one is made when the patches are in place.
  app.shell.messages.handle('echo', value => (value === 'cut' ? app.killNetworkProcess() : value))
  app.shell.messages.handle('private', value => forged.push(value))
  const outcome = await app.inPage(async () => {
    const caught = new Set<string>()
    // Taken before the patches, so the spies can call the originals without running into the
    // patched Reflect.apply and themselves.
    const { apply } = Reflect
    // An event counts as well, because its target would hand over the socket.
    const inspect = (place: string, value: unknown) => {
      if (value instanceof WebSocket || (value instanceof Event && value.target instanceof WebSocket)) caught.add(place)
    }
    const spy = (owner: object, name: string | symbol, part: 'value' | 'get' = 'value') => {
      const original = Object.getOwnPropertyDescriptor(owner, name)?.[part]
      Object.defineProperty(owner, name, {
        [part](...args: unknown[]) {
          // Two arguments are looked at because call takes the receiver first, while Reflect.apply
          // takes it second. window.event is the event being handled at that moment.
          for (const value of [this, args[0], args[1], window.event]) inspect(String(name), value)
          return apply(original, this, args)
        },
      })
    }
    spy(WebSocket.prototype, 'send')
    spy(EventTarget.prototype, 'addEventListener')
    spy(WebSocket.prototype, 'readyState', 'get')
    spy(MessageEvent.prototype, 'data', 'get')
    for (const name of ['call', 'apply', 'bind']) spy(Function.prototype, name)
    for (const name of ['push', 'shift']) spy(Array.prototype, name)
    spy(Reflect, 'apply')
    spy(JSON, 'parse')
    // Kills the network process, so the connection has to be made anew with every spy above in
    // place.
    await api.echo('cut')
    const echoed = await api.echo(Uint8Array.of(1))
    inspect('window.event', window.event)

    // A whole message, slipped in where the bytes of another are expected.
    const { push } = Array.prototype
    const message = `invoke\t9\t${location.href}\tprivate\t1`
    // Swaps just byte arrays for the forged text; everything else is pushed as usual.
    Array.prototype.push = function (item) {
      return apply(push, this, [item instanceof Uint8Array ? message : item])
    }
    const smuggling = api.echo(Uint8Array.of(1)).catch(() => 'refused')
    // Put back before anything is awaited, so just the part of echo that runs at once sees the
    // swap.
    Array.prototype.push = push
    return { caught: [...caught], echoed: String(echoed), smuggling: await smuggling, source: String(api.echo) }
  })
  // The function's source is checked too, as a socket address written into it could be read by any
  // script.
  expect(outcome).toEqual({ caught: [], echoed: '1', smuggling: 'refused', source: expect.not.stringContaining('ws:') })
  expect(forged).toEqual([])
})
