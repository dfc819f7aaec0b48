/*
 * Tries to get past the proxy, first at the handshake and then with commands on an open socket.
 * Refusals are checked from both sides: the client gets an error, and the fake debugger's record
 * shows whether anything reached a page. The tests also check what must keep working, so that a
 * proxy that refused everything would fail them.
 */
import { expect, test, vi } from 'vitest'
import { aBridge, nameTarget } from '../bridge.fixture.ts'

/**
 * The same answer for every refused command, so it doesn't tell the client which rule it met.
 */
const refusal = { code: -32000, message: 'Command unavailable in this task browser' }

test('the endpoint admits one client, which knows the bearer value and is no web page', async () => {
  const { dial, cdpEndpoint, cdpHeaders: headers } = await aBridge()
  // `Bearer ` and 64 characters make 71, the length of the accented value. In UTF-8 that one takes
  // 142 bytes, so a comparison of bytes must cope with unequal lengths.
  const attacks = {
    'no bearer': () => dial({}),
    'a wrong bearer': () => dial({ headers: { Authorization: `Bearer ${'0'.repeat(64)}` } }),
    'a bearer of as many characters, but more bytes': () => dial({ headers: { Authorization: 'é'.repeat(71) } }),
    'an origin': () => dial({ headers, origin: 'http://127.0.0.1' }),
    'another path': () => dial({ headers }, `${cdpEndpoint}?x`),
  }
  for (const [name, attack] of Object.entries(attacks)) await expect(attack(), name).rejects.toThrow('403')
  // With the right headers but as a plain HTTP request, the same address gives nothing.
  expect((await fetch(cdpEndpoint.replace('ws', 'http'), { headers })).status).toBe(404)

  const first = await dial()
  await expect(dial()).rejects.toThrow('403')
  first.socket.send('[]')
  expect(await first.closed).toBe(1008)
  // Repeated until it succeeds, as the place of the first client may be freed a moment after it
  // sees its socket close.
  expect(await (await vi.waitFor(() => dial())).ask('Target.getTargets')).toHaveProperty('result')
})

test('nothing beyond the pages of the task can be reached through it', async () => {
  const { attach, open, page, urls } = await aBridge()
  const foreign = nameTarget((await open('https://secret.org/', 'other-task')).page)
  const targetId = `target-${foreign.id}`
  const { client, sessionId } = await attach()
  const sentBefore = page.debugger?.sent.length
  // Entries without a session id address the browser as a whole, one uses an invented session, and
  // the rest use the page's real one. A page's session is no child of itself, so it can't detach
  // itself either.
  const attacks: [method: string, params: object, sessionId?: unknown][] = [
    ['Target.attachToTarget', { targetId, flatten: true }],
    ['Target.closeTarget', { targetId }],
    ['Target.activateTarget', { targetId }],
    ['Target.getTargetInfo', { targetId }],
    ['Target.closeTarget', {}],
    ['Target.createTarget', { url: 'file:///etc/passwd' }],
    ['Target.createTarget', { url: 'about:blank', browserContextId: 'other' }],
    ['Target.createBrowserContext', {}],
    ['Target.setAutoAttach', { autoAttach: true }],
    ['Browser.close', {}],
    ['Storage.getCookies', {}],
    ['Runtime.evaluate', { expression: '1' }, 'guessed'],
    ['Target.getTargetInfo', { targetId }, sessionId],
    ['Target.getTargets', {}, sessionId],
    ['Target.attachToBrowserTarget', {}, sessionId],
    ['Target.detachFromTarget', { sessionId }, sessionId],
    ['Target.setAutoAttach', { autoAttach: true }, sessionId],
    ['Browser.setDownloadBehavior', { behavior: 'allow' }, sessionId],
    ['Storage.clearCookies', {}, sessionId],
    ['SystemInfo.getProcessInfo', {}, sessionId],
    ['Emulation.setTimezoneOverride', { browserContextId: 'other' }, sessionId],
  ]
  for (const attack of attacks) expect((await client.ask(...attack)).error, attack[0]).toEqual(refusal)

  // The same count as before shows that the refusals were made in the proxy and nothing was passed
  // to the page.
  expect(page.debugger?.sent.length).toBe(sentBefore)
  expect(foreign.debugger).toBeUndefined()
  expect(await client.ask('Target.getTargets')).toMatchObject({ result: { targetInfos: [{ url: 'https://a.org/' }] } })
  expect(await urls('other-task')).toContain('https://secret.org/')
})

test('of the targets below a page, frames are shown under names of our own, and other pages never', async () => {
  const { attach, page } = await aBridge()
  const { client } = await attach()
  // Both kinds of child are announced and then send an event. The child page is detached and gets
  // no session, so its event is dropped.
  for (const type of ['page', 'iframe']) {
    const announced = { sessionId: `native-${type}`, targetInfo: { type, targetId: type } }
    page.debugger?.events.emit('message', 'Target.attachedToTarget', announced, undefined)
    page.debugger?.events.emit('message', 'Page.loadEventFired', { type }, `native-${type}`)
  }
  // The first announcement is the page itself, made when the client attached.
  const [, frame, ...others] = await client.events('Target.attachedToTarget')
  expect(others).toEqual([])
  expect(await client.events('Page.loadEventFired')).toEqual([{ type: 'iframe' }])
  // The debugger's own name for the frame is refused; the session id from the announcement works
  // and is translated back, as the last command sent shows.
  expect(await client.ask('Page.enable', {}, 'native-iframe')).toMatchObject({ error: refusal })
  await client.ask('Page.enable', {}, frame?.sessionId)
  expect(page.debugger?.sent.slice(-2)).toEqual([
    { method: 'Target.detachFromTarget', params: { sessionId: 'native-page' } },
    { method: 'Page.enable', params: {}, sessionId: 'native-iframe' },
  ])
})

test('a task without an id has no pages, and an account that has gone has no endpoint', async () => {
  const { dial, attach, session, page } = await aBridge()
  session.taskId = null
  expect(await (await dial()).closed).toBe(1011)
  session.taskId = 'task'
  // The whole attachment is retried, since the previous client may still hold the one place.
  const { client } = await vi.waitFor(attach)
  session.isValid = false
  await client.closed
  expect(page.debugger?.isAttached).toBe(false)
  // Refused by the system and not with a 403: nothing listens on the port any more.
  await expect(dial()).rejects.toThrow('ECONNREFUSED')
})
