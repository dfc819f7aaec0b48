/*
 * Holds the fake shell to the behaviour of the real one. `browse` plays the same steps on both,
 * two loads, a step back and a reload of the window, and what it hears and finds must be equal.
 * Loads of the fake are finished by a callback, which does nothing for the real shell.
 */
import { expect, test } from 'vitest'
import { FakeShell } from '../../fake-shell.fixture.ts'
import type { Shell } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const web = new TestWeb()

async function browse(shell: Shell, urls: string[], finishLoad: () => void, reloadWindow: () => void) {
  const partition = await shell.guests.openPartition({ name: 'story', lasting: true })
  const guest = partition.createGuest()
  const heard = recordEvents(guest.events, 'navigation-started', 'navigated', 'title', 'dom-ready', 'loaded')
  for (const step of [...urls.map(url => () => guest.load(url)), () => guest.goBack()]) {
    // The listener comes before the step, because `finishLoad` may end the fake's load before the
    // `await` is reached.
    const loaded = nextEvent(guest.events, 'loaded')
    step()
    finishLoad()
    await loaded
  }
  await eventually(() => expect(guest.state).toMatchObject({ loading: false, canGoForward: true }))
  // The state is read before the reload, which destroys the guest.
  const { state } = guest
  const destroyed = nextEvent(guest.events, 'destroyed')
  reloadWindow()
  return { heard, state, ending: await destroyed, late: await guest.evaluate('1').catch(String) }
}

test('the fake tells the same story as Chromium', async () => {
  const urls = [web.page('<title>Page</title>'), web.page('<title>Page</title>')]
  const fake = new FakeShell()
  const window = fake.createWindow({ width: 900, height: 700, minWidth: 1, minHeight: 1, preload: '' })
  const finishFakeLoad = () => fake.guests.all[0]?.finishLoad({ title: 'Page' })

  const faked = await browse(fake, urls, finishFakeLoad, () => window.reload())
  const real = await browse(
    running.shell,
    urls,
    () => {},
    () => running.window.reload(),
  )

  expect(faked).toEqual(real)
})
