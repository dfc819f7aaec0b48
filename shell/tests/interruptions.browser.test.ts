/*
 * Breaks the connection between page and shell while numbered calls run over it, then compares
 * what both ends saw. The page sends each step after the answer to the one before; the handler
 * records it, pushes it back and answers whether to stop. The interruption comes once more than
 * three calls have arrived, and `isOver` ends the loop afterwards.
 */
import { Server } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import { playService } from '../systems/linux/desktop-service.fixture.ts'
import { sharedShell } from './running-shell.fixture.ts'
import { eventually, recordEvents } from './waiting.fixture.ts'

const loginManager = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' }

const app = sharedShell({ bus: true })

/** How many sockets the page has opened from now on. */
function countSockets(): () => number {
  // The spy still calls the real `emit`, so servers keep working while their upgrade requests are
  // counted.
  const emit = vi.spyOn(Server.prototype, 'emit')
  onTestFinished(() => emit.mockRestore())
  return () => emit.mock.calls.filter(([name]) => String(name) === 'upgrade').length
}

async function sleepAndWake(): Promise<void> {
  const manager = await playService(app.desktop.env, 'org.freedesktop.login1')
  const sockets = countSockets()
  // Nothing says when Chromium has begun to listen to the manager.
  await eventually(async () => {
    // Sleep and waking are signalled again until a new socket opens within two seconds, which
    // shows that the page has reconnected.
    for (const sleeping of [true, false]) manager.signal(loginManager, 'PrepareForSleep', 'b', [sleeping])
    await vi.waitUntil(sockets, 2000)
  })
}

test.each([
  ['the computer sleeps', sleepAndWake],
  ['Chromium’s network process dies', () => app.killNetworkProcess()],
])('when %s, the page stays, and no call or push is lost or doubled', async (_name, interrupt) => {
  const { messages } = app.shell
  const heard = recordEvents(app.window.events, 'navigation', 'page-destroyed')
  const calls: unknown[] = []
  let isOver = false
  onTestFinished(
    messages.handle('step', step => {
      // Every third push is so large that the page has to fetch it.
      const size = calls.push(step) % 3 === 0 ? 2 * MiB : 1
      messages.push(app.window.pageId, 'stepped', step, new Uint8Array(size))
      return isOver
    }),
  )
  const pushes = app.inPage(async () => {
    const steps: unknown[] = []
    const stop = link.on('stepped', step => steps.push(step))
    for (let step = 0; !(await link.invoke('step', step)); step++);
    // Listening stops once this call is answered, so its push must arrive before the answer.
    await link.invoke('step', 'last')
    stop()
    return steps
  })

  await eventually(() => expect(calls.length).toBeGreaterThan(3))
  await interrupt()
  isOver = true

  expect(await pushes).toEqual(calls)
  // With calls `[0, 1, 2, 3, 'last']`, `slice(1)` has four entries and its keys are 0 to 3, so a
  // lost or doubled step would break the match.
  expect(calls).toEqual([...calls.slice(1).keys(), 'last'])
  expect(heard).toEqual([])
})
