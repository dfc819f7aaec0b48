/*
 * Drives the controller from outside, through messages, session events, power events and
 * notification clicks, and checks what reaches the window and the desktop. Most tests change
 * something, move the fake clock with pass, and then compare pushes, counts or notifications.
 * Refusals are compared by their message, which carries the specific code.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BridgeResult } from '../../../common/bridge/index.ts'
import { defaultAppSettings, normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import type { AttentionKind, TaskOverview, TaskStatusEntry } from '../../../common/workbench/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { setObservationSink } from '../../core/index.ts'
import { aController } from './browser-task-controller.fixture.ts'

/**
 * Promises settle along the way too, so pass(0) lets a request run up to its next real wait
 * without reaching a later deadline.
 */
const pass = (ms = 100) => vi.advanceTimersByTimeAsync(ms)

/**
 * The matter id stays the same from call to call unless one is given, so repeating a task repeats
 * its matter, and a third argument makes a new one.
 */
function aTask(taskId: string, kind: AttentionKind, matter = 'first'): TaskStatusEntry {
  const rest = { projectId: null, projectName: '', reasons: [], matterIds: [], browserTasks: [] }
  return { taskId, title: taskId, status: kind, unread: true, attention: { id: matter, kind }, ...rest }
}

const refusalOf = (result: BridgeResult<TaskOverview>) => (result.ok ? 'accepted' : result.message)

test('a burst of changes costs one reading and one push, and an unchanged overview none', async () => {
  const { shell, sessions, setTasks, counts } = await aController()
  await pass()
  // Each round emits a change, yet all fifty end in the second reading.
  for (let piece = 0; piece < 50; piece++) setTasks(aTask('a', 'waiting'))
  await pass()
  sessions.events.emit('change')
  await pass(5000)
  // One reading for the start, one for the burst and one for the lone change. The last finds the
  // same overview, so there are only two pushes, with the counts 0 and 1.
  expect(sessions.taskStatus.mock.calls.length).toBe(3)
  expect(shell.messages.pushed('vrd:task-status').length).toBe(2)
  expect(counts).toEqual([0, 1])
})

test('what was read for one account reaches neither the window nor the desktop of the next', async () => {
  const { shell, sessions, account, controller, ask } = await aController()
  const reading = deferred<TaskStatusEntry[]>()
  const before = await ask({ kind: 'state' })
  // Holds up the publication's reading, so that the account changes while it is under way.
  sessions.taskStatus.mockReturnValueOnce(reading.promise)
  await pass()
  account.key = 'ben'
  controller.changed()
  // The tasks arrive after the switch, and the check behind the reading throws them away. The
  // single push is the empty overview read afterwards.
  reading.resolve([aTask('of-anna', 'waiting')])
  await pass(1000)
  expect(shell.messages.pushed('vrd:task-status')).toMatchObject([[{ tasks: [] }]])
  expect(shell.shownNotifications).toEqual([])
  const identity = before.ok && before.value.identity
  expect(refusalOf(await ask({ kind: 'viewing', identity, taskId: 'a' }))).toBe('STALE_CONTROL')
})

test('each matter is announced once, and not while the user looks at its task', async () => {
  const { shell, setTasks, act, counts, controller, preferences } = await aController()
  await act({ kind: 'viewing', taskId: 'seen' })
  setTasks(aTask('seen', 'completed'), aTask('other', 'waiting'))
  await pass()
  // From here on the user sees no task, but the first matter of 'seen' was dealt with while it was
  // in view and stays unannounced. Only its second matter brings a notification.
  shell.window.minimize()
  setTasks(aTask('seen', 'completed'), aTask('other', 'failed', 'second'))
  await pass()
  setTasks(aTask('seen', 'completed', 'second'))
  await pass()
  expect(shell.shownNotifications.map(({ options }) => options.body)).toEqual([
    '有任务需要你处理，请打开主对话查看。',
    '有任务需要查看执行结果。',
    '有任务已完成，可以查看结果。',
  ])
  // Two tasks want attention in the first two overviews and one in the last, which no longer lists
  // 'other'.
  expect(counts).toEqual([2, 2, 1])

  // The stub hands out this same object, so later readings see the setting as well. The three open
  // notifications close, and the waiting matter of 'third' adds no fourth.
  preferences.taskNotificationsEnabled = false
  controller.preferencesChanged(preferences)
  setTasks(aTask('third', 'waiting'))
  await pass()
  expect(shell.shownNotifications.map(({ isOpen }) => isOpen)).toEqual([false, false, false])
})

test('a matter whose announcement failed is announced with the next change', async () => {
  const readPreferences = vi.fn(async () => normalizeNotificationPreferences(defaultAppSettings()))
  readPreferences.mockRejectedValueOnce(new Error('EMFILE'))
  const { shell, sessions, setTasks } = await aController({ preferences: readPreferences })
  setTasks(aTask('a', 'waiting'))
  await pass()
  expect(shell.shownNotifications).toEqual([])
  // Nothing in the overview has changed, so this passes only because announcing does not depend on
  // a new push.
  sessions.events.emit('change')
  await pass()
  expect(shell.shownNotifications).toHaveLength(1)
})

test('a click opens the task once the window has saved its draft, unless the matter is over', async () => {
  const { shell, setTasks, reportReady } = await aController()
  setTasks(aTask('over', 'waiting'), aTask('open', 'waiting'))
  await pass()
  // Ends the matter of 'over' while its notification is still open. The click reads the tasks
  // afresh and finds nothing to open.
  setTasks(aTask('open', 'waiting'))
  shell.window.minimize()
  for (const notification of shell.shownNotifications) notification.events.emit('click')
  await pass()
  expect(shell.messages.pushed('vrd:task-navigation-prepare')).toMatchObject([[{ taskId: 'open' }]])
  expect(shell.messages.pushed('vrd:browser-open-task')).toEqual([])
  await reportReady()
  await pass()
  // The browser stub answers with the control 'idle', which leads to the chat.
  expect(shell.messages.pushed('vrd:browser-open-task')).toEqual([['open', 'chat']])
  expect(shell.window.isMinimized()).toBe(false)
})

type Setting = Awaited<ReturnType<typeof aController>>

test.for<[string, (setting: Setting) => unknown]>([
  ['DRAFT_SAVE_FAILED', ({ reportReady }) => reportReady('DRAFT_SAVE_FAILED')],
  ['DRAFT_SAVE_TIMEOUT', () => pass(10_000)],
  ['SERVICE_CLOSED', ({ controller }) => controller.close()],
  [
    'OWNER_MISMATCH',
    ({ account, reportReady }) => {
      // The key stays the same: a new revision alone is enough to end the request, even though the
      // window reports a saved draft.
      account.revision++
      return reportReady()
    },
  ],
])('the window stays where it is after %s', async ([code, happen]) => {
  const setting = await aController()
  // Not awaited yet, because it stays pending until the window answers, time runs out or the
  // controller closes.
  const opening = setting.act({ kind: 'openTask', taskId: 'a' })
  await pass(0)
  await happen(setting)
  expect(refusalOf(await opening)).toBe(code)
  expect(setting.sessions.openStatusTask).not.toHaveBeenCalled()
})

test('a request id runs once, and only with the same request', async () => {
  const { act, reportReady, sessions } = await aController()
  const request = { kind: 'openTask', taskId: 'a', requestId: 'r' }
  const both = Promise.all([act(request), act(request)])
  await pass(0)
  // One report serves both requests, since the second shares the run of the first.
  await reportReady()
  expect((await both).map(refusalOf)).toEqual(['accepted', 'accepted'])
  expect(refusalOf(await act({ ...request, taskId: 'b' }))).toBe('REQUEST_CHANGED')
  expect(sessions.openStatusTask).toHaveBeenCalledOnce()
})

test('refusals are answers, and those about a hand-over are recorded', async () => {
  const { ask, account, shell } = await aController()
  const recorded: unknown[] = []
  // The sink outlives a test, so it is removed again when this one finishes.
  setObservationSink(event => void recorded.push([event.result, event.error_code]))
  onTestFinished(() => setObservationSink(undefined))
  const results = [
    await ask({ kind: 'state' }, { isMainFrame: false }),
    await ask({ kind: 'state' }, { url: 'https://a.org/' }),
    await ask({ kind: 'other' }),
    await ask({ kind: 'state', requestId: '' }),
    await ask({ kind: 'pause', taskId: 'a', epoch: 1 }),
  ]
  account.key = ''
  expect([...results, await ask({ kind: 'state' })].map(refusalOf).join(' ')).toBe(
    'INVALID_SENDER INVALID_SENDER INVALID_INPUT INVALID_INPUT BROWSER_CONTROL_RETIRED OWNER_MISMATCH',
  )
  // Only the pause carries an epoch, so it alone leaves records: one before it is tried and one
  // for its failure.
  expect(recorded).toEqual([
    ['pending', undefined],
    ['failed', 'BROWSER_CONTROL_RETIRED'],
  ])
  // This channel rejects the call itself, where the control channel would answer with a refusal.
  await expect(shell.messages.invoke('vrd:task-navigation-ready', {}, { pageId: 99 })).rejects.toThrow('INVALID_SENDER')
})

test('questions get their heartbeat only while the computer is awake', async () => {
  const { shell, sessions } = await aController()
  await pass(4000)
  shell.power.emit('suspend')
  await pass(10_000)
  shell.power.emit('resume')
  await pass(2000)
  // Beats fall at 2000 and 4000 ms, those up to 14000 ms are skipped during sleep, and the one at
  // 16000 ms counts again.
  expect(sessions.heartbeatHitl).toHaveBeenCalledTimes(3)
})
