/*
 * Starts a real headless Chromium, lets a window finish loading before any `OwnWorld` exists for
 * it, and then checks that the script can still be called in that window.
 */
import { expect, onTestFinished, test } from 'vitest'
import { headlessChromium } from '../../tests/support/window/driven-chromium.ts'
import { ChromiumProcess } from './chromium-process.ts'
import { OwnWorld } from './own-world.ts'
import { resume, Targets } from './targets.ts'

test('a document that was quicker than the shell’s script gets it afterwards', async () => {
  const args = ['--headless', '--remote-debugging-pipe', '--no-sandbox']
  const chromium = new ChromiumProcess({ program: headlessChromium(), args, env: process.env })
  onTestFinished(() => chromium.end())
  const session = await new Targets(chromium.session).openWindow('data:text/html,quick', {})
  session.post('Page.enable')
  session.post('Runtime.enable')
  // Subscribed before `resume`, because the document can't start until then and its event can't
  // slip by unheard.
  const loaded = new Promise<unknown>(resolve => session.events.on('Page.domContentEventFired', resolve))
  resume(session)
  await loaded

  const world = new OwnWorld<{ text(): string }>(session, 'var script = { text: () => document.body.textContent }')
  await world.enter()
  expect(await world.call('text')).toBe('quick')
})
