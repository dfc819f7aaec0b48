/*
 * Lets guest pages try to reach what belongs to the application or the computer: the page server,
 * local files, Chromium's own pages, links for other programs and the shell's globals. The tests
 * work with one running shell, one web server for guest content and one `pages` mock, which is the
 * application's answer to page requests. A test that asserts on `pages` clears it once the guest
 * is open, makes its attempts, and then expects no call.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Guest } from '../../index.ts'
import { Addresses } from '../../pages/addresses.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

/**
 * Answers 200 to whatever gets through, so a leak shows up as a recorded call and not merely as a
 * missing refusal.
 */
const pages = vi.fn(() => ({ status: 200, type: 'text/html', body: 'Private' }))
const running = sharedShell({ pages })
const guests = new TestGuests(running)
const web = new TestWeb()

/**
 * Reads the secret from the profile of the running shell, so it has to be called inside a test,
 * when that file exists.
 */
async function secretAddresses(): Promise<Addresses> {
  const secret = await readFile(join(running.options.userDataFolder, 'chromium/page-secret'), 'utf8')
  return new Addresses(running.options, secret)
}

/** Until the guest has stopped loading, wherever it is then. */
async function followRedirect(guest: Guest, url: string): Promise<void> {
  const address = web.redirect(url)
  guest.load(address)
  // `loading` alone could still be false from before the load began, so the request must have
  // reached the server too. Both are read anew on each try.
  await eventually(() => expect([web.requestFor(address), guest.state.loading]).toEqual([expect.anything(), false]))
}

test("a guest gets nothing from the page server, even if it knew the profile's secret", async () => {
  const { installUrl, origin, socketOrigin } = await secretAddresses()
  const guest = await guests.open(web.page())
  pages.mockClear()

  // `ended` resolves on success and on error alike, and `allSettled` absorbs the rejected fetches,
  // so refused attempts don't fail the evaluation. A WebSocket has no load event, so that attempt
  // settles through its error. The last `then` leaves no result to send back.
  await guest.evaluate(`
    const ended = target => new Promise(done => target.onload = target.onerror = done)
    const embed = (tag, src) => ended(document.body.appendChild(Object.assign(document.createElement(tag), { src })))
    Promise.allSettled([
      ...['cors', 'no-cors'].map(mode => fetch('${installUrl}/private', { mode })),
      fetch('${origin}/private'),
      ...['img', 'script', 'iframe'].map(tag => embed(tag, '${installUrl}/private')),
      embed('img', '${origin}/private'),
      ended(new WebSocket('${socketOrigin}/')),
    ]).then(() => {})`)
  expect(await guest.fetch(`${installUrl}/private`, 1000)).toMatchObject({ status: 403 })
  guest.load(`${installUrl}/private`)

  expect(await nextEvent(guest.events, 'navigated')).toMatchObject([{ status: 403 }])
  expect(pages).not.toHaveBeenCalled()
})

test("a guest can't go to the application's pages, to files or to Chromium's own", async () => {
  const { origin } = await secretAddresses()
  const guest = await guests.open(web.page())
  const visited: string[] = []
  guest.events.on('navigated', ({ url }) => visited.push(url))
  pages.mockClear()

  // Each address is tried in two ways: as the target of a server's redirect, and by a script that
  // sets `location` once its page has loaded.
  for (const url of [`${origin}/private`, 'file:///etc/hostname', 'chrome://version']) {
    await followRedirect(guest, url)
    guest.load(web.page(`<script>onload = () => location = '${url}'</script>`))
    await nextEvent(guest.events, 'loaded')
  }

  // Filtering instead of counting makes a failure show the very address that was reached.
  expect(visited.filter(url => !url.startsWith(web.origin()) && !url.startsWith('about:blank'))).toEqual([])
  expect(pages).not.toHaveBeenCalled()
})

test('a link for another program is called off, and its page stays', async () => {
  // The page cancels nothing itself, so `defaultPrevented` is set only if an earlier listener has
  // done so. The title collects the cancelled addresses in order.
  const guest = await guests.open(
    web.page(`<title>Called off:</title><script>
      navigation.addEventListener('navigate', event => {
        if (event.defaultPrevented) document.title += ' ' + event.destination.url
      })
    </script>`),
  )
  // `#part` stays within the document and must go through: it is missing from the title but turns
  // up in the guest's address.
  await guest.evaluate(`for (const url of ['mailto:a@b.org', 'ssh://host', '#part']) location = url`)
  await titleBecomes(guest, 'Called off: mailto:a@b.org ssh://host')
  await expect.poll(() => guest.state.url).toMatch(/#part$/)
})

test('a redirect to another program is called off, and the old page stays', async () => {
  const guest = await guests.open(web.page('<title>Old</title>'))
  // Recording starts after the first page has opened, so the empty list at the end means that the
  // redirect was reported neither as a navigation nor as a failed load.
  const heard = recordEvents(guest.events, 'navigated', 'load-failed')

  await followRedirect(guest, 'ssh://host')

  expect(await guest.evaluate('document.title')).toBe('Old')
  expect(heard).toEqual([])
})

test("a guest sees neither the window's link, nor the window, nor the shell's script", async () => {
  const names = ['link', 'pageLink', 'reportToShell', 'script']
  const look = `[...${JSON.stringify(names)}.filter(name => name in globalThis), top === self, parent === self, opener]`
  // The counter-check: the shell's own page does have `link`, so its absence in the guest means
  // something.
  expect(await running.inPage(() => typeof link)).toBe('object')

  const guest = await guests.open(web.page(`<script>document.title = JSON.stringify(${look})</script>`))

  // None of the four names survives the filter, the guest is its own `top` and `parent`, and
  // `opener` is null, which leaves these three values.
  await titleBecomes(guest, '[true,true,null]')
  expect(await running.inPage(() => 'script' in globalThis)).toBe(false)
})
