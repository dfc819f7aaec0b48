import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { DialogQuestion, GuestNavigation, GuestRequest, GuestRules } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { fill, load, TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

describe('navigations and requests', () => {
  test('a refused navigation sends nothing, tells no start and leaves the old page', async () => {
    const refused = web.page('', 'b')
    const asked: GuestNavigation[] = []
    const guest = await guests.open(web.page(`<title>Old</title><iframe src="${refused}"></iframe>`), {
      allowNavigation: navigation => navigation.url !== refused || !asked.push(navigation),
    })
    const heard = recordEvents(guest.events, 'navigation-started', 'navigated', 'load-failed')
    const refusals = (count: number) =>
      eventually(() => expect([asked.length, guest.state.loading]).toEqual([count, false]))

    await guest.evaluate(`location = '${refused}'`)
    await refusals(2)
    expect(heard).toEqual([])
    guest.load(web.redirect(refused))
    await refusals(3)

    expect(asked.map(({ isMainFrame, isRedirect }) => [isMainFrame, isRedirect])).toEqual([
      [false, false],
      [true, false],
      [true, true],
    ])
    expect(await guest.evaluate('document.title')).toBe('Old')
    expect(web.requestFor(refused)).toBeUndefined()
  })

  test('the filter sees the requests of pages, frames of other sites, workers and service workers', async () => {
    const asking = (who: string) => `fetch('/refused/${who}').catch(() => {})`
    const script = (who: string) => web.file('text/javascript', asking(who))
    const refused: GuestRequest[] = []
    const body = `<img src="/refused/image"><link rel="stylesheet" href="/refused/sheet">
      <iframe src="${web.page(`<script>${asking('frame')}</script>`, 'b')}"></iframe>
      <script>new Worker('${script('worker')}'); navigator.serviceWorker.register('${script('service')}')</script>`

    await guests.open(web.page(body), {
      allowRequest: request => !request.url.includes('/refused/') || !refused.push(request),
    })

    const types = () => Object.fromEntries(refused.map(({ url, resourceType }) => [url.split('/').pop(), resourceType]))
    await eventually(() =>
      expect(types()).toEqual({
        image: 'image',
        sheet: 'stylesheet',
        frame: 'other',
        worker: 'other',
        service: 'other',
      }),
    )
    expect(web.requests.filter(({ url }) => url?.includes('refused'))).toEqual([])
  })

  test('a rule that throws has refused', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => logged.mockRestore())
    const image = web.file('image/png', '')
    const guest = await guests.open(web.page(`<img src="${image}"><script>document.title = confirm()</script>`), {
      allowRequest: ({ url }) => url !== image || expect.unreachable(),
      answerDialog: () => Promise.reject(new Error('Broken')),
    })

    expect(guest.state.title).toBe('false')
    expect(web.requestFor(image)).toBeUndefined()
  })

  test("the partition's content policy holds beside the page's own", async () => {
    const html = `<script>
      const broken = new Set()
      onsecuritypolicyviolation = event => document.title = [...broken.add(event.effectiveDirective)].sort()
      new Worker('/worker.js')
    </script><img src="/image.png"><iframe src="data:text/html,Text"></iframe>`
    const url = web.route((_request, response) =>
      response.writeHead(200, { 'content-type': 'text/html', 'Content-Security-Policy': "img-src 'none'" }).end(html),
    )

    const guest = await guests.open(url, { contentPolicy: "worker-src 'none'; frame-src http: https: blob:" })

    await titleBecomes(guest, 'frame-src,img-src,worker-src')
  })

  test.each([
    ['run', false, 'html,svg,last'],
    ['stay blank where the partition wants that, and headers as they are', true, 'last'],
  ])('data: frames %s', async (_case, blanksDataFrames, heard) => {
    const tell = (name: string) => `onload="parent.postMessage('${name}', '*')"`
    const frame = (type: string, text: string) => `<iframe src="data:${type},${encodeURIComponent(text)}"></iframe>`
    const image = web.file('image/png', '')
    const html = `<script>
      const heard = []
      onmessage = ({ data }) => {
        if (data !== 'last') heard.push(data)
        else document.title = [...heard.sort(), data]
      }
      const srcdoc = ${JSON.stringify(`<body ${tell('last')}>`)}
      onload = () => document.body.append(Object.assign(document.createElement('iframe'), { srcdoc }))
    </script><img src="${image}">
    ${frame('text/html', `<body ${tell('html')}>`)}
    ${frame('image/svg+xml', `<svg xmlns="http://www.w3.org/2000/svg" ${tell('svg')}/>`)}`
    // In GBK, as older sites write it.
    const cookie = 'name=\xd5\xc5'
    const headers = { 'content-type': 'text/html', 'set-cookie': cookie }
    const url = web.route((_request, response) => response.writeHead(200, headers).end(html))

    const guest = await guests.open(url, { blanksDataFrames })

    await titleBecomes(guest, heard)
    expect(web.requestFor(image)?.headers.cookie).toBe(cookie)
  })
})

describe('pop-ups', () => {
  const allowPopup = () => true

  test.each(['a', 'b'])('one of site %s talks to its opener under the same rules, and closes itself', async site => {
    const refused = web.file('image/png', '')
    const url = web.page(
      `<title>Pop-up</title><img src="${refused}"><script>opener.postMessage('Hello', '*')</script>`,
      site,
    )
    const opener = await guests.open(web.page('<script>onmessage = ({ data }) => document.title = data</script>'), {
      allowPopup,
      allowRequest: request => request.url !== refused,
    })
    const heard = deferred<string[]>()
    opener.events.on('popup', popup =>
      heard.resolve(recordEvents(popup.events, 'navigation-started', 'navigated', 'loaded')),
    )
    const opened = nextEvent(opener.events, 'popup')

    await opener.evaluate(`void open('${url}')`)

    const [popup, request] = await opened
    expect(request).toEqual({ url, background: false })
    await titleBecomes(opener, 'Hello')
    await eventually(async () => expect(await heard.promise).toEqual(['navigation-started', 'navigated', 'loaded']))
    expect(popup.state).toMatchObject({ url, title: 'Pop-up' })
    expect(web.requestFor(refused)).toBeUndefined()
    const destroyed = nextEvent(popup.events, 'destroyed')
    popup.evaluate('close()').catch(() => {})
    expect(await destroyed).toEqual(['closed-itself'])
  })

  test('refused ones send nothing, and among many each allowed one is the page that was asked for', async () => {
    const urls = ['a', 'b', 'c', 'a', 'b', 'c'].map((site, at) => web.page(`<title>${at}</title>`, site))
    const opener = await guests.open(web.page(), { allowPopup: ({ url }) => urls.indexOf(url) >= 2 })
    const opened: (() => string[])[] = []
    opener.events.on('popup', (popup, { url }) => opened.push(() => [url, popup.state.url, popup.state.title]))

    await opener.evaluate(`${JSON.stringify(urls)}.forEach((url, at) => open(url, '_blank', at % 2 ? 'noopener' : ''))`)

    const expected = [2, 3, 4, 5].map(at => [urls[at], urls[at], String(at)])
    await eventually(() => expect(opened.map(look => look())).toEqual(expected))
    expect(urls.slice(0, 2).map(url => web.requestFor(url))).toEqual([undefined, undefined])
  })

  test("a frame's form is posted into a new window, as a request from another site", async () => {
    const target = web.route(async (request, response) => {
      response.writeHead(200, { 'content-type': 'text/html' }).end(`<title>${await request.toArray()}</title>`)
    }, 'c')
    const form = `<form method="post" target="_blank" action="${target}"><input name="gene" value="p53"></form>`
    const inner = web.page(`${form}<script>onmessage = () => document.forms[0].submit()</script>`, 'b')
    const opener = await guests.open(web.page(`<iframe src="${inner}"></iframe>`), { allowPopup })
    const opened = nextEvent(opener.events, 'popup')

    await opener.evaluate(`frames[0].postMessage('', '*')`)

    await titleBecomes((await opened)[0], 'gene=p53')
    expect(web.requestFor(target)?.headers['sec-fetch-site']).toBe('cross-site')
  })

  test('an empty one is steered by its opener, and a middle click asks for the background', async () => {
    const url = web.page('<title>Linked</title>')
    const opener = await guests.open(web.page(`<a href="${url}" ${fill}></a>`), { allowPopup })
    const empty = nextEvent(opener.events, 'popup')
    await opener.evaluate('globalThis.empty = open(); 0')
    const [steered] = await empty
    await opener.evaluate(`empty.location = '${url}'; 0`)
    await titleBecomes(steered, 'Linked')

    await guests.show(opener)
    const clicked = nextEvent(opener.events, 'popup')
    await guests.click(opener, 50, 50, 2)
    const [popup, request] = await clicked
    expect(request).toEqual({ url, background: true })
    await titleBecomes(popup, 'Linked')
  })
})

describe('questions', () => {
  test('dialogs of any frame wait for the rule', async () => {
    const inner = web.page(`<script>parent.postMessage(prompt('Name?', 'Ada'), '*')</script>`, 'b')
    const script = `const sure = [alert('Look'), confirm('Sure?')]; onmessage = ({ data }) => document.title = [sure[1], data]`
    const url = web.page(`<script>${script}</script><iframe src="${inner}"></iframe>`)
    const asked: DialogQuestion[] = []

    const guest = await guests.open(url, {
      answerDialog: async question => ({ accepted: asked.push(question) > 0, value: 'Bea' }),
    })

    await titleBecomes(guest, 'true,Bea')
    expect(asked).toEqual([
      { kind: 'alert', url, message: 'Look', defaultValue: '' },
      { kind: 'confirm', url, message: 'Sure?', defaultValue: '' },
      { kind: 'prompt', url: inner, message: 'Name?', defaultValue: 'Ada' },
    ])
  })

  test('an open dialog is withdrawn when the guest is sent elsewhere', async () => {
    const asked = deferred<AbortSignal>()
    const answerDialog: GuestRules['answerDialog'] = (_question, _guest, signal) =>
      new Promise(() => asked.resolve(signal))
    const guest = await guests.open(web.page('<script>onload = () => setTimeout(alert)</script>'), { answerDialog })
    const signal = await asked.promise

    await load(guest, web.page())

    expect(signal.aborted).toBe(true)
  })

  test('a permission is asked for each time, and refused without a rule', async () => {
    const allowPermission = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
    const unruled = await guests.open(web.page())
    const ruled = await guests.open(web.page(), { allowPermission })
    const driver = await ruled.attachDebugger()
    await driver.send('Emulation.setGeolocationOverride', { latitude: 31, longitude: 121, accuracy: 1 })
    const locate = `new Promise(done => navigator.geolocation.getCurrentPosition(
      ({ coords }) => done(coords.latitude), ({ message }) => done(message)))`

    expect(await unruled.evaluate(locate)).toMatch(/denied/)
    expect(await ruled.evaluate(locate)).toMatch(/denied/)
    ruled.reload()
    await nextEvent(ruled.events, 'loaded')
    expect(await ruled.evaluate(locate)).toBe(31)
    expect(allowPermission.mock.calls[0]?.[0]).toEqual({ permission: 'geolocation', origin: web.origin() })
  })

  test('a login is asked for until it fits or is called off', async () => {
    const url = web.route(({ headers }, response) => {
      if (headers.authorization === `Basic ${btoa('ada:right')}`) response.end('Welcome')
      else response.writeHead(401, { 'www-authenticate': 'Basic realm="Lab"' }).end('Who are you?')
    })
    const passwords = ['wrong', undefined, 'right']
    const answerLogin = vi.fn<NonNullable<GuestRules['answerLogin']>>(() => {
      const password = passwords.shift()
      return password ? { username: 'ada', password } : undefined
    })
    const guest = (await guests.partition({ answerLogin })).createGuest()

    for (const status of [401, 200]) {
      guest.load(url)
      expect(await nextEvent(guest.events, 'navigated')).toEqual([{ url, status }])
    }
    expect(answerLogin.mock.calls[0]?.[0]).toEqual({ origin: web.origin(), isProxy: false })
  })

  test('a page with unsaved work is left and closed only with the consent of the rule', async () => {
    const unsaved = web.page(
      `<script>onclick = () => document.title = 'Edited'; onbeforeunload = () => 'Stay'</script>`,
    )
    const allowLeaving = vi.fn<NonNullable<GuestRules['allowLeaving']>>(async () => false)
    const guest = await guests.open(unsaved, { allowLeaving })
    const edit = async () => {
      await guests.click(guest)
      await titleBecomes(guest, 'Edited')
    }
    const refusals = (count: number) =>
      eventually(() => expect([allowLeaving.mock.calls.length, guest.state.loading]).toEqual([count, false]))
    await guests.show(guest)
    await edit()

    guest.load(web.page('', 'b'))
    await refusals(1)
    await guest.evaluate(`location = '${web.page()}'`)
    await refusals(2)
    expect(await guest.requestClose()).toBe(false)
    expect(await guest.evaluate('document.title')).toBe('Edited')

    const undecided = deferred<boolean>()
    allowLeaving.mockReturnValueOnce(undecided.promise)
    guest.load(web.page('', 'b'))
    await eventually(() => expect(allowLeaving).toHaveBeenCalledTimes(4))
    expect(await guest.requestClose()).toBe(false)
    undecided.resolve(false)
    expect(await guest.evaluate('document.title')).toBe('Edited')

    allowLeaving.mockResolvedValue(true)
    await load(guest, unsaved)
    await edit()
    expect(await guest.requestClose()).toBe(true)
    const closing = allowLeaving.mock.calls.map(([question]) => question.closing)
    expect(closing).toEqual([false, false, true, false, true, false, true])
  })
})
