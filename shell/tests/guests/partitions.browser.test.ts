import { describe, expect, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { Guest, ServedSite, SiteRequest } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { nextEvent } from '../waiting.fixture.ts'
import { TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

const everything = ['who=me', 'kept', ['kept']]
const nothing = ['', null, []]

const store = (guest: Guest) =>
  guest.evaluate(
    `document.cookie = 'who=me; max-age=9999'; localStorage.note = 'kept'; caches.open('kept').then(() => {})`,
  )
const stored = (guest: Guest) =>
  guest.evaluate(`caches.keys().then(names => [document.cookie, localStorage.getItem('note'), names])`)

describe('storage', () => {
  test('is shared within a partition and with nobody else', async () => {
    const url = web.page()
    const partition = await guests.partition({ name: 'one' })
    await store(await guests.openIn(partition, url))

    expect(await stored(await guests.openIn(partition, url))).toEqual(everything)
    expect(await stored(await guests.open(url, { name: 'two' }))).toEqual(nothing)
    expect(await stored(await guests.open(url, { name: 'one', lasting: false }))).toEqual(nothing)
  })

  test('is cleared for one origin or for all, also without a guest, and other partitions keep theirs', async () => {
    const first = web.page('', 'a')
    const second = web.page('', 'b')
    const partition = await guests.partition()
    const [a, b, other] = await Promise.all([
      guests.openIn(partition, first),
      guests.openIn(partition, second),
      guests.open(first),
    ])
    for (const guest of [a, b, other]) await store(guest)

    await expect(partition.clear('a.localhost')).rejects.toThrow("isn't the origin")
    await partition.clear(web.origin('a'))
    expect(await stored(a)).toEqual(nothing)
    expect(await stored(b)).toEqual(everything)

    for (const guest of [a, b]) guest.close()
    await partition.clear()
    expect(await stored(await guests.openIn(partition, second))).toEqual(nothing)
    expect(await stored(other)).toEqual(everything)
  })

  test('clearing an origin forgets a login that it shares with its neighbours, and no other', async () => {
    const [journal, shop] = ['www.journal', 'www.shop'].map(site => web.page('', site)) as [string, string]
    const partition = await guests.partition()
    const logIn = async (url: string, domain: string) => {
      const guest = await guests.openIn(partition, url)
      await guest.evaluate(`document.cookie = 'who=me; path=/; domain=${domain}'`)
      return () => guest.evaluate('document.cookie')
    }
    const atJournal = await logIn(journal, 'journal.localhost')
    const atShop = await logIn(shop, 'shop.localhost')
    expect(await atJournal()).toBe('who=me')

    await partition.clear(web.origin('www.journal'))

    expect(await atJournal()).toBe('')
    expect(await atShop()).toBe('who=me')
  })

  test('clearing empties the cache, and a passing partition has none', async () => {
    let served = 0
    const url = web.route((_request, response) =>
      response.writeHead(200, { 'cache-control': 'max-age=9999' }).end(`${++served}`),
    )
    const ask = (guest: Guest) => guest.evaluate(`fetch('${url}').then(answer => answer.json())`)
    const partition = await guests.partition()
    const lasting = await guests.openIn(partition, web.page())
    const passing = await guests.open(web.page(), { lasting: false })

    expect(await ask(lasting)).toBe(1)
    expect(await ask(lasting)).toBe(1)
    expect(await ask(passing)).toBe(2)
    expect(await ask(passing)).toBe(3)
    await partition.clear()
    expect(await ask(lasting)).toBe(4)
  })

  test('closing a passing partition ends its guests and forgets what they stored', async () => {
    const url = web.page()
    const options = { name: 'passing', lasting: false }
    const partition = await guests.partition(options)
    const guest = await guests.openIn(partition, url)
    await store(guest)
    const destroyed = nextEvent(guest.events, 'destroyed')

    await partition.close()

    expect(await destroyed).toEqual(['closed'])
    expect(() => partition.createGuest()).toThrow('closed')
    expect(await stored(await guests.open(url, options))).toEqual(nothing)
  })

  test('of a lasting partition is there after a restart', async () => {
    const url = web.page()
    await store(await guests.open(url, { name: 'account' }))

    await running.quit()
    await running.start()

    expect(await stored(await guests.open(url, { name: 'account' }))).toEqual(everything)
  })
})

describe('a served site', () => {
  const start = 'preview://4f2a/folder/index.html'
  const page = (body: string) => ({ status: 200, headers: { 'content-type': 'text/html' }, body })

  test("is known by the application's addresses, and gets ranges, types and its own origin", async () => {
    const html = `<link rel="stylesheet" href="look.css"><script>
      fetch('../data.csv', { headers: { range: 'bytes=2-' } })
        .then(async answer => document.title = [answer.status, await answer.text(), isSecureContext])</script>`
    const handler = vi.fn<ServedSite['handler']>(({ url, headers }) =>
      url === start ? page(html) : { status: headers.range ? 206 : 404, body: headers.range },
    )
    const allowNavigation = vi.fn(({ url }) => url === start)

    const guest = await guests.open(start, { site: { scheme: 'preview', handler }, allowNavigation })

    await titleBecomes(guest, '206,bytes=2-,true')
    expect(guest.state.url).toBe(start)
    expect(Object.fromEntries(handler.mock.calls.map(([{ url, resourceType }]) => [url, resourceType]))).toMatchObject({
      [start]: 'mainFrame',
      'preview://4f2a/folder/look.css': 'stylesheet',
      'preview://4f2a/data.csv': 'other',
    })
    await guest.evaluate(`location = 'next.html'`)
    await vi.waitFor(
      () => expect(allowNavigation.mock.lastCall?.[0].url).toBe('preview://4f2a/folder/next.html'),
      20_000,
    )
  })

  test('streams, and hears when the page stops reading', async () => {
    const streaming = deferred<SiteRequest>()
    async function* endless(request: SiteRequest) {
      streaming.resolve(request)
      while (true) yield new Uint8Array(65_536)
    }
    const handler: ServedSite['handler'] = request =>
      request.url.endsWith('/film') ? { status: 200, body: endless(request) } : page('')
    const guest = await guests.open(start, { site: { scheme: 'preview', handler } })

    await guest.evaluate(
      `fetch('/film').then(({ body }) => body.getReader()).then(reader => reader.read().then(() => reader.cancel()))`,
    )

    const { signal } = await streaming.promise
    await vi.waitFor(() => expect(signal.aborted).toBe(true), 20_000)
  })

  test('answers neither another partition nor another program that has learnt its address', async () => {
    const guest = await guests.open(start, { site: { scheme: 'preview', handler: () => page('Private') } })
    const leaked = new URL(String(await guest.evaluate('location.href')))

    const stranger = await guests.open(leaked.href)

    expect(await stranger.evaluate('document.body.textContent')).toBe('Forbidden')
    expect((await fetch(`http://127.0.0.1:${leaked.port}/`)).status).toBe(403)
  })
})
