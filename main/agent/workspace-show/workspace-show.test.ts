/*
 * Tests the adapter and the bridge together, with fake timers and a window that is just a flag.
 * `aShow` starts a call and lets it run until it has pushed its request or failed. The first table
 * then acts on the pending request and checks how it ends; the second covers calls that must fail
 * before the window hears of them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WorkspaceShowRequest } from '../../../common/agent/index.ts'
import { systemClock as clock } from '../../../lib/pure/clock.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import { createDesktopBrowserAdapter } from './desktop-browser-adapter.ts'
import { WorkspaceShowBridge } from './workspace-show-bridge.ts'

const previewed = { view_visible: true, file_status: 'previewed' }

/** The browser tools are switched off. */
async function aShow({ args = { view: 'files', path: 'plot.png' } as object, isVisible = true } = {}) {
  vi.useFakeTimers()
  // Real timers return even when an assertion fails, so later tests aren't left with fake ones.
  onTestFinished(() => void vi.useRealTimers())
  const window = { isVisible }
  const pushed: WorkspaceShowRequest[] = []
  const bridge = new WorkspaceShowBridge({
    isWindowVisible: () => window.isVisible,
    push: request => pushed.push(request),
    clock,
  })
  const adapter = createDesktopBrowserAdapter({
    access: async () => ({ enabled: false, epoch: '' }),
    readDirectory: async () => null,
    openBrowserTask: async () => {},
    bridge,
    clock,
  })
  const check = vi.fn(async () => {})
  // Both endings become a string, either `shown` or the error's message. Handling the rejection
  // here also keeps an early failure from going unhandled.
  const outcome = adapter
    .execute('workspace_show', args, { owner: 'anna', taskId: 'thread', check })
    .then(() => 'shown', messageOf)
  // Advancing by nothing still lets pending promises run, which takes the call as far as its push.
  await vi.advanceTimersByTimeAsync(0)
  // Echoes the pushed request and lets `fields` override it, so a row can send a reply with the
  // wrong `view`.
  return { window, pushed, check, outcome, reply: (fields: object) => bridge.acknowledge({ ...pushed[0], ...fields }) }
}

test.each<[string, string, (show: Awaited<ReturnType<typeof aShow>>) => unknown]>([
  ['the window previews the file', 'shown', ({ reply }) => reply(previewed)],
  ['the preview fails', 'PREVIEW_FAILED', ({ reply }) => reply({ ...previewed, file_status: 'failed' })],
  [
    'the user goes elsewhere',
    'USER_NAVIGATION',
    ({ reply }) => reply({ view_visible: false, error: 'USER_NAVIGATION' }),
  ],
  ['only a reply about another view comes', 'UI_NOT_VISIBLE', ({ reply }) => reply({ ...previewed, view: 'chat' })],
  ['the turn ends', 'CANCELLED', ({ check }) => check.mockRejectedValue(new Error('CANCELLED'))],
  [
    'the window is hidden before it replies',
    'UI_NOT_VISIBLE',
    ({ window, reply }) => [Object.assign(window, { isVisible: false }), reply(previewed)],
  ],
])('when %s: %s', async (_, outcome, act) => {
  const show = await aShow()
  expect(show.pushed).toMatchObject([{ taskId: 'thread', view: 'files', path: 'plot.png' }])
  act(show)
  // The limit is 15,000 ms and the bridge looks every 100 ms. At 15,000 the deadline is reached
  // but not passed, so the tick at 15,100 is the one that gives up.
  await vi.advanceTimersByTimeAsync(15_100)
  expect(await show.outcome).toBe(outcome)
  // No timer may outlive the call, however it ended.
  expect(vi.getTimerCount()).toBe(0)
})

// The rows fail in different places: the bridge's first visibility check, the argument validation
// and the access gate.
test.each([
  ['UI_NOT_VISIBLE', { isVisible: false }],
  ['INVALID_ARGUMENTS', { args: { view: 'chat', path: 'plot.png' } }],
  ['BROWSER_TOOLS_DISABLED', { args: { view: 'web' } }],
])('the window is not asked at all after %s', async (code, given) => {
  const { outcome, pushed } = await aShow(given)
  expect(await outcome).toBe(code)
  expect(pushed).toEqual([])
})
