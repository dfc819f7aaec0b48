/*
 * Sets up a BrowserTaskController whose surroundings a test can steer and read back. Messages and
 * events go in through the fake shell and the session stub; results come out as pushes, collected
 * counts and mock calls. The heartbeat and the deadlines run on the fake clock, so a test has to
 * move it before they happen.
 */
import { onTestFinished, vi } from 'vitest'
import type { BridgeResult } from '../../../common/bridge/index.ts'
import type { BrowserTaskState } from '../../../common/browser/index.ts'
import { defaultAppSettings, normalizeNotificationPreferences } from '../../../common/settings/index.ts'
import type { TaskOverview, TaskStatusEntry } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { Sender } from '../../../shell/index.ts'
import { aRunningCore } from '../../core/desktop-core.fixture.ts'
import type { SessionEvents } from '../../sessions/session-dependencies.ts'
import { BrowserTaskController, type BrowserTaskControllerDependencies } from './browser-task-controller.ts'

/** The controller of Anna on the fake shell, with fake timers. The window is in front. */
export async function aController(overrides: Partial<BrowserTaskControllerDependencies> = {}) {
  const core = await aRunningCore()
  const { shell } = core
  // Faked before the controller is built, so that its heartbeat already runs on the clock that
  // tests move.
  vi.useFakeTimers()
  const account = { key: 'anna', revision: 1 }
  const preferences = normalizeNotificationPreferences(defaultAppSettings())
  const counts: number[] = []
  // The stub reads this variable at each call, so setTasks decides what the next reading returns.
  let tasks: TaskStatusEntry[] = []
  const sessions = {
    events: new Emitter<SessionEvents>(),
    taskStatus: vi.fn(async () => tasks),
    openStatusTask: vi.fn(async () => {}),
    openBrowserTask: vi.fn(async () => {}),
    heartbeatHitl: vi.fn(async () => {}),
  }
  const controller = new BrowserTaskController({
    ...core,
    newId,
    sessionManager: sessions,
    researchBrowser: { events: new Emitter(), action: async () => ({ control: 'idle' }) as BrowserTaskState },
    // Read from the object at each call: a test that sets account.key or account.revision switches
    // the account under a running controller.
    accountKey: () => account.key,
    accountRevision: () => account.revision,
    preferences: async () => preferences,
    showAttentionCount: count => counts.push(count),
    ...overrides,
  })
  // Closed while the clock is still fake, so that timers are cancelled on the clock that made
  // them.
  onTestFinished(() => {
    controller.close()
    vi.useRealTimers()
  })

  const ask = (request: unknown, sender?: Partial<Sender>) =>
    shell.messages.invoke('vrd:browser-task-control', request, sender) as Promise<BridgeResult<TaskOverview>>

  return {
    controller,
    shell,
    sessions,
    account,
    preferences,
    counts,
    ask,
    /** With the identity of the overview as it is now. */
    async act(request: object) {
      const state = await ask({ kind: 'state' })
      // Replaces an identity given in the request. When the state is refused, false is sent
      // instead.
      return ask({ ...request, identity: state.ok && state.value.identity })
    },
    setTasks(...next: TaskStatusEntry[]) {
      tasks = next
      sessions.events.emit('change')
    },
    reportReady(error?: string) {
      const { id } = fieldsOf(shell.messages.pushed('vrd:task-navigation-prepare').at(-1)?.[0])
      return shell.messages.invoke('vrd:task-navigation-ready', { id, error })
    },
  }
}
