/*
 * Tests the gate through a running core from the fixture: requests go in as messages, and the
 * answers, reports and events are examined. The cases follow a request's path, from the page check
 * through the wait for an installation and the channel rules to the handler and its failure. The
 * observation sink and the console spy are shared by all tests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import type { Sender } from '../../../shell/index.ts'
import { aRunningCore } from '../desktop-core.fixture.ts'
import { setObservationSink } from '../observations.ts'

const observed = vi.fn()
const logged = vi.spyOn(console, 'warn').mockImplementation(() => {})

// Clearing forgets the recorded calls, which the tests below count, but leaves the console
// silenced.
beforeEach(() => {
  vi.clearAllMocks()
  setObservationSink(observed)
})
// The sink is shared by the whole module, so it must not outlive the test.
afterEach(() => setObservationSink(undefined))

// Even a different hash on the URL makes it another page.
test.each<Partial<Sender>>([{ pageId: 99 }, { isMainFrame: false }, { url: 'vrd://desktop/index.html#settings' }])(
  'a request from %j is refused before anything else is looked at',
  async sender => {
    // Two further reasons to refuse are set up, the edition for `vrd:login` and the quitting. The
    // answer `FORBIDDEN` shows that the page is checked before both.
    const { shell, state } = await aRunningCore({ edition: 'enterprise' })
    state.quitting = true
    expect(await shell.messages.invoke('vrd:login', {}, sender)).toMatchObject({ ok: false, code: 'FORBIDDEN' })
  },
)

// The snapshot is open under all the channel rules of the standard edition, so only the check for
// shutting down can refuse it.
test('a quitting application refuses even the snapshot', async () => {
  const { shell, state } = await aRunningCore()
  state.quitting = true
  expect(await shell.messages.invoke('vrd:snapshot')).toMatchObject({ code: 'SHUTTING_DOWN' })
})

test('requests wait for the end of an installation, all but a second one', async () => {
  const { shell, state, registerHandler } = await aRunningCore()
  registerHandler('vrd:copy-text', () => null)
  state.updating = true
  // Not awaited yet: this request can't be answered until `updating` is false again.
  const answer = shell.messages.invoke('vrd:copy-text', 'ATGC')
  // Waiting would make no sense here, as the second installation would hang on the first. It skips
  // the wait and meets the check for shutting down, which also covers a running installation.
  expect(await shell.messages.invoke('vrd:install-update')).toMatchObject({ code: 'SHUTTING_DOWN' })
  state.updating = false
  expect(await answer).toEqual({ ok: true, value: null })
})

// The handler runs for the first request only. The second is refused by the rules before it gets
// there, so `copy` has a single call.
test('the state is read anew for every request', async () => {
  const { shell, state, registerHandler } = await aRunningCore()
  const copy = vi.fn(() => null)
  const ask = () => shell.messages.invoke('vrd:copy-text', 'ATGC')
  registerHandler('vrd:copy-text', copy)
  expect(await ask()).toEqual({ ok: true, value: null })

  // The policy changes after the core and its gate were built, so conditions copied at
  // construction would miss it.
  state.notices = { ...state.notices, policy: { state: 'blocked', update_required: true } }
  expect(await ask()).toMatchObject({ code: 'UPDATE_REQUIRED' })
  expect(copy.mock.calls).toEqual([['ATGC', shell.window.pageId]])
})

test('a request counts as running until it fails, and its raw message stays behind', async () => {
  const { shell, gate, registerHandler } = await aRunningCore()
  const work = deferred<null>()
  registerHandler('vrd:copy-text', () => work.promise)

  const answer = shell.messages.invoke('vrd:copy-text', '')
  // Without an installation nothing is awaited before the handler is called, so the count has
  // risen by the time `invoke` returns.
  expect(gate.requestsInFlight).toBe(1)
  // The path in this message must not reach the page. An error that isn't a `DesktopError` is
  // answered with a general code and text.
  work.reject(new Error('cannot open /home/someone'))

  expect(await answer).toEqual({ ok: false, code: 'UNAVAILABLE', message: '操作未完成，请检查服务状态后重试。' })
  expect(gate.requestsInFlight).toBe(0)
})

// The last two rows show the exceptions: a failing diagnostic channel is logged but not observed,
// and a busy drag is neither. `vrd:memory` matches no module pattern and falls back to `ui`.
test.each([
  ['vrd:file-action', 'PATH_BLOCKED', { result: 'failed', attributes: { module: 'preview', stage: 'execute' } }, 1],
  ['vrd:memory', 'CANCELLED', { result: 'cancelled', attributes: { module: 'ui' } }, 1],
  ['vrd:diagnostic-export', 'DIAGNOSTICS_UNAVAILABLE', undefined, 1],
  ['vrd:file-drag-prepare', 'DRAG_BUSY', undefined, 0],
] as const)('%s failing with %s is reported as it deserves', async (channel, code, observation, lines) => {
  const { shell, registerHandler } = await aRunningCore()
  registerHandler(channel, () => Promise.reject(new DesktopError(code, '失败。')))

  await shell.messages.invoke(channel)

  expect(observed.mock.calls.map(([event]) => event)).toMatchObject(observation ? [observation] : [])
  expect(logged).toHaveBeenCalledTimes(lines)
})

// The stage `response` comes from the error's own diagnostic, which takes precedence over the
// default `execute`.
test('a lost session reaches the window with its details, the diagnostics with its ids, and the caches', async () => {
  const { shell, gate, registerHandler } = await aRunningCore()
  const details = { diagnostic: { request_id: 'request-1', module: 'account', stage: 'response' } }
  const closeCaches = vi.fn()
  gate.events.on('session-lost', closeCaches)
  registerHandler('vrd:workbench', () => Promise.reject(new DesktopError('SESSION_INVALID', '请重新登录。', details)))

  expect(await shell.messages.invoke('vrd:workbench')).toMatchObject({ message: '请重新登录。', details })
  expect(observed.mock.lastCall?.[0]).toMatchObject({ request_id: 'request-1', attributes: { stage: 'response' } })
  expect(closeCaches).toHaveBeenCalledOnce()
})

// The handler's message asks for a login, which this edition doesn't offer, so the gate replaces
// it.
test('the enterprise edition sends a user without a model to its settings', async () => {
  const { shell, registerHandler } = await aRunningCore({ edition: 'enterprise' })
  registerHandler('vrd:workbench', () => Promise.reject(new DesktopError('MODEL_CONFIG_REQUIRED', '请先登录。')))
  expect(await shell.messages.invoke('vrd:workbench')).toMatchObject({ message: '请先在设置中配置模型。' })
})
