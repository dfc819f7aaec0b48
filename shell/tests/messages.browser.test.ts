/*
 * Exercises the traffic between a page and the shell: calls with answers, one-way messages,
 * pushes, dropped files and requests for pages. Test code in the page talks through `link`, while
 * the test itself registers handlers on `app.shell.messages` and pushes to the window's current
 * `pageId`. All tests but the last use the same running application, so handlers are taken away
 * after each one. The last quits it and tries a start of its own.
 */
import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import type { MessageHandler, PageRequest } from '../index.ts'
import { sharedShell, startUrl } from './running-shell.fixture.ts'
import { eventually, nextEvent } from './waiting.fixture.ts'

/**
 * Grows over the whole run and is never cleared, so tests look for a request in it and don't
 * count.
 */
const requests: PageRequest[] = []
const app = sharedShell({
  async pages(request) {
    requests.push(request)
    if (request.url.endsWith('/broken')) throw new Error('broken')
    async function* endless() {
      // Has no end of its own: it yields until the request's signal is aborted, which is what the
      // test of requests relies on.
      while (!request.signal.aborted) yield new Uint8Array(MiB)
    }
    return request.url.endsWith('/endless') ? { status: 200, body: endless() } : { status: 404, body: 'Not found' }
  },
})

const handle = (channel: string, handler: MessageHandler) => onTestFinished(app.shell.messages.handle(channel, handler))
const push = (channel: string, ...values: unknown[]) => app.shell.messages.push(app.window.pageId, channel, ...values)

test('values keep their types in both directions, and the sender is known', async () => {
  // Holds values that plain JSON would lose or change, such as `undefined`, NaN and bytes. It goes
  // to the page as an answer and comes back as a message, and `toStrictEqual` also notices a
  // missing `none`.
  const value = {
    bytes: Uint8Array.of(1, 255),
    empty: new Uint8Array(0),
    none: undefined,
    offset: Number.NaN,
    text: '中\n\t',
  }
  const returned = deferred<unknown[]>()
  handle('get', () => value)
  onTestFinished(app.shell.messages.listen('back', (...heard) => returned.resolve(heard)))
  await app.inPage(async () => link.send('back', await link.invoke('get'), 2))
  expect(await returned.promise).toStrictEqual([
    [value, 2],
    { pageId: app.window.pageId, isMainFrame: true, url: startUrl },
  ])
})

test('a call that fails on the way rejects, and the next one works', async () => {
  handle('throws', () => Promise.reject(new Error('refused')))
  // The handler succeeds, but its result is a function, so this call fails while the answer is
  // being sent. The symbol below fails earlier, as an argument.
  handle('unsendable', () => () => {})
  handle('echo', value => value)
  const outcomes = await app.inPage(() => {
    const calls = [
      link.invoke('nobody'),
      link.invoke('throws'),
      link.invoke('unsendable'),
      link.invoke('echo', Symbol()),
    ]
    // Each rejection becomes its message, so `Promise.all` gives all outcomes in the order of the
    // calls.
    return Promise.all([...calls, link.invoke('echo', 'fine')].map(call => call.catch(error => error.message)))
  })
  expect(outcomes).toEqual([
    'No handler for the channel nobody',
    'refused',
    "A function can't be sent",
    "A symbol can't be sent",
    'fine',
  ])
})

test('a large body crosses both ways unharmed', async () => {
  // The pattern is seven bytes long and so doesn't line up with pieces whose size is a power of
  // two: two neighbouring pieces swapped would change the hash.
  const bytes = Buffer.alloc(40 * MiB + 1, 'seven b')
  const digest = (data: unknown) =>
    createHash('sha256')
      .update(data as Uint8Array)
      .digest('hex')
  handle('read', () => ({ file: { bytes } }))
  handle('digest', payload => digest((payload as { file: { bytes: Uint8Array } }).file.bytes))
  expect(await app.inPage(async () => link.invoke('digest', await link.invoke('read')))).toBe(digest(bytes))
})

test('pushes arrive in order, past a large one and a failing listener, and only for the present contents', async () => {
  handle('start', () => {
    // Number 7 carries 8 MiB and the ones after it almost nothing, so they would overtake it if
    // order weren't kept.
    for (let index = 0; index < 2000; index++) push('count', index, index === 7 ? new Uint8Array(8 * MiB) : null)
    // Addressed to another contents id, so -1 must not turn up in the page.
    app.shell.messages.push(app.window.pageId + 1, 'count', -1)
  })
  const heard = await app.inPage(async () => {
    const counts: unknown[] = []
    // Removes itself before it throws, so it fails just once, at 0. The listener registered after
    // it must still get that 0.
    const stop = link.on('count', () => {
      stop()
      throw new Error('A listener fails')
    })
    link.on('count', index => counts.push(index))
    // The handler has made all its pushes before it returns, so `counts` is complete only if they
    // arrive ahead of the answer.
    await link.invoke('start')
    return counts
  })
  expect(heard).toEqual(Array.from({ length: 2000 }, (_, index) => index))
})

test('dropped files and folders have their paths, and a made-up file has none', async () => {
  // A space, `#` and `ä` are characters that would come out changed if a path were treated as a
  // URL without proper escaping.
  const paths = [join(app.folder, 'ä #1.txt'), join(app.folder, 'inner')] as const
  await writeFile(paths[0], 'text')
  await mkdir(paths[1])
  const dropped = app.inPage(
    () =>
      new Promise(resolve => {
        // A page that doesn't cancel `dragover` is not offered the drop.
        window.ondragover = event => event.preventDefault()
        window.ondrop = event => {
          event.preventDefault()
          // Neither the file made by script, despite its name, nor the plain object with a `path`
          // came from the disk, so both give an empty string.
          resolve(link.pathsOf([...(event.dataTransfer?.files ?? []), new File([], '/etc/hostname'), { path: '/' }]))
        }
      }),
  )
  const page = await app.pageTitled('Main')
  // Page script can't create a drop with real files, so the drag is sent through the DevTools
  // protocol.
  const mouse = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files: [...paths], dragOperationsMask: 1 }
    await mouse.send('Input.dispatchDragEvent', { type, x: 200, y: 200, data })
  }
  expect(await dropped).toEqual([...paths, '', ''])
})

test('requests reach the handler under the application’s address, and end when the page lets go', async () => {
  const answers = await app.inPage(async () => {
    const missing = await fetch('/a%20b.png?from=5')
    const control = new AbortController()
    // Reading one piece first makes sure that the body is under way when the request is aborted.
    await (await fetch('/endless', { signal: control.signal })).body?.getReader().read()
    control.abort()
    return [missing.status, await missing.text(), await fetch('/broken').catch(() => 'failed')]
  })
  expect(answers).toEqual([404, 'Not found', 'failed'])
  expect(requests).toContainEqual(expect.objectContaining({ method: 'GET', url: 'app://main/a%20b.png?from=5' }))
  // The abort has to travel from the page to the handler's signal, hence the polling.
  await eventually(() => expect(requests.find(({ url }) => url.endsWith('/endless'))?.signal.aborted).toBe(true))
})

test('a reload keeps the contents id, delivers the old document’s last words, and serves the new one', async () => {
  const { pageId } = app.window
  const saved = deferred<unknown>()
  handle('save', saved.resolve)
  // The call is made while the document is going away, so nobody there waits for the answer; what
  // counts is that the handler gets `draft`.
  await app.inPage(() => addEventListener('pagehide', () => void link.invoke('save', 'draft')))
  app.window.reload()
  await nextEvent(app.window.events, 'dom-ready')
  expect(await saved.promise).toBe('draft')
  expect(app.window.pageId).toBe(pageId)

  handle('listening', () => push('hello', 'again'))
  const heard = () =>
    new Promise(resolve => {
      // Listens before it calls, because the handler pushes `hello` while the call is still
      // running.
      link.on('hello', resolve)
      void link.invoke('listening')
    })
  expect(await app.inPage(heard)).toBe('again')
})

test('a start page that can’t be served fails the load', async () => {
  // The shared application has to end first, since this start uses an address whose handler
  // throws.
  await app.quit()
  await expect(app.start('app://main/broken')).rejects.toThrow('could not be loaded')
})
