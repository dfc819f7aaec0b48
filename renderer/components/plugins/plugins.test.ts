/*
 * Checks the plugin list, the offers and the store's science polling. The first two are tables of
 * states with the result expected for each. The last drives a store over a fake desktop, with fake
 * timers so that the pauses between polls pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { listPlugins } from './plugin-catalog.ts'
import { offerFor } from './plugin-offers.ts'
import { type PluginId, type PluginState, PluginStore } from './plugin-store.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const aState = (status: Omit<ComponentStatus, 'message'>): PluginState => ({
  status: { message: '', ...status },
  isActing: false,
  actionError: '',
  pollError: '',
})

// Case and surplus spaces in the search don't matter, and a term may match several components. A
// downloaded blender counts as installed, an office in `error` doesn't.
test.each([
  ['all', ' Blender  3d ', ['blender']],
  ['all', '文档', ['office', 'science']],
  ['installed', '', ['blender']],
] as const)('the view "%s" with the search "%s" lists %j', (view, search, listed) => {
  const states = {
    office: aState({ phase: 'error' }),
    blender: aState({ phase: 'downloaded' }),
    science: aState({ phase: 'absent' }),
  }
  expect(listPlugins(states, view, search)).toEqual(listed)
})

test.each<[PluginId, Omit<ComponentStatus, 'message'>, string]>([
  ['office', { phase: 'unavailable' }, ''],
  ['office', { phase: 'error' }, 'retry verify'],
  ['office', { phase: 'ready', active: 1 }, ''],
  ['blender', { phase: 'downloaded' }, 'open reveal verify remove'],
  ['science', { phase: 'error' }, 'install import cleanup'],
  ['science', { phase: 'installing' }, 'cancel'],
  ['science', { phase: 'ready', activeSessions: 1 }, 'install import cleanup'],
])('%s in %j allows "%s"', (id, status, allowed) => {
  const { main, further } = offerFor(id, aState(status), 'linux')
  // Keeps the enabled actions, main one first, so the expected text also fixes their order. A
  // missing main action is skipped.
  expect([main, ...further].flatMap(offer => (offer && !offer.disabled ? [offer.action] : [])).join(' ')).toBe(allowed)
})

test('a poll that began before a cancel does not paint over its answer, and a hidden page stops polling', async () => {
  const slowPoll = deferred<ComponentStatus>()
  // Each status request gets the same promise, so the first poll hangs until the test resolves it,
  // while the cancel is answered at once.
  const science = vi.fn(action =>
    action === 'cancel' ? { phase: 'cancelled' as const, message: '' } : slowPoll.promise,
  )
  const store = new PluginStore(new FakeDesktop().answer('vrd:science', science).desktop)
  const hide = store.watch()
  await store.act({ id: 'science', action: 'cancel' })
  slowPoll.resolve({ phase: 'downloading', message: '' })
  await vi.advanceTimersByTimeAsync(100)
  // Has to be checked before the next poll, which starts after the cancel and may therefore show
  // `downloading` again.
  expect(store.state.science.status?.phase).toBe('cancelled')
  await vi.advanceTimersByTimeAsync(1200)
  hide()
  await vi.advanceTimersByTimeAsync(60_000)
  // The three calls are the first poll, the cancel and the poll 1200 ms after the late answer. Had
  // `hide` not stopped the timer, the last minute would have added about 50 more.
  expect(science).toHaveBeenCalledTimes(3)
})
