/*
 * Gives the agent its page, input and tab state, each bound to the task's lease. agentTarget is
 * the gate that frames and inspection of a task in use pass through, and the numbers it returns
 * let a later action prove that nothing has moved since. trackCommand reports work to the lease so
 * that a pause can wait for it. The two resume methods test whether the user has finished in the
 * page before control goes back.
 */
import type { BrowserTabState } from '../../../../common/browser/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import type { Guest } from '../../../../shell/index.ts'
import type { AccountBrowser } from '../../account-browser.ts'
import { ownerMismatch } from '../../browser-errors.ts'
import type { BrowserTask } from '../../tabs/browser-task.ts'
import type { BrowserExecutionControl } from '../control/browser-execution-control.ts'
import { staleControl } from '../control/lease.ts'
import { type AgentHooks, performAsAgent } from './agent-action.ts'
import { Frames } from './frames.ts'
import type { SyntheticInput, TabInputs } from './tab-inputs.ts'

const inputWaitMs = 1500
const inputPollMs = 50

interface AgentDriverDependencies {
  browser: AccountBrowser
  control: BrowserExecutionControl
  inputs: TabInputs
  zoomRevisionOf(page: Guest): number
}

/** What an agent can do with the tab that its lease gives it. */
export class AgentDriver {
  readonly frames: Frames

  constructor(private readonly dependencies: AgentDriverDependencies) {
    // The page is looked up through agentTarget, so a frame request fails as soon as the lease or
    // the tab no longer fits.
    this.frames = new Frames({ ...dependencies, pageOf: (taskId, tabId) => this.agentTarget(taskId, tabId).page })
  }

  /** It waits in the queue of the window's requests. */
  async agentAction(request: Record<string, unknown>, hooks: AgentHooks = {}) {
    const { assertAgentToolsEnabled, enqueue } = this.dependencies.browser.dependencies
    // Refuses before the request takes a place in the queue. Apart from state requests,
    // performAsAgent tests it again, as the setting may change while the request waits.
    assertAgentToolsEnabled()
    return enqueue(request, task => performAsAgent(this.dependencies, task, request, hooks))
  }

  /** The page, with the counters by which the agent can tell later that what it saw is out of date. */
  agentTarget(taskId: string, tabId: string, { allowResuming = false, anyTab = false } = {}) {
    const { browser, control, inputs, zoomRevisionOf } = this.dependencies
    const task = this.requireTask(taskId)
    // Resuming is refused by default, because the agent needs a fresh look first. The look that is
    // part of the hand-over has to allow it.
    const lease = control.of(taskId).assert({ allowResuming })
    // With anyTab the tab may differ from the lease's, but it must still belong to the task.
    if (!anyTab && lease.tabId !== tabId) throw new Error('TAB_NOT_ACTIVE')
    // An open question in any tab of the task stops the agent, not just one in this tab.
    if (browser.questions.first(task)) throw new Error('AUTH_REQUIRED')
    const tab = task.requireTab(tabId)
    if (tab.isStartTab) throw new Error('START_PAGE')
    // May bring back a page that isn't loaded, so it comes after the checks that can refuse.
    const page = browser.tabs.materialize(tab)
    if (!page) throw new Error('TAB_SUSPENDED')
    return {
      page,
      epoch: browser.epoch,
      controlEpoch: lease.epoch,
      authorityEpoch: lease.authorityEpoch,
      navigation: tab.state.revision,
      inputRevision: inputs.revisionOf(task),
      bounds: browser.placement.boundsOf(page),
      zoom: page.state.zoom,
      zoomRevision: zoomRevisionOf(page),
    }
  }

  async agentInput<T>(page: Guest, event: SyntheticInput, deliver: () => Promise<T>) {
    const tab = this.dependencies.browser.tabs.identify(page)
    if (!tab) throw new Error('TAB_CLOSED')
    return this.dependencies.inputs.agentInput(tab.task, page, event, deliver)
  }

  /** A pause waits for it. */
  trackCommand<T>(page: Guest, command: Promise<T>): Promise<T> {
    const tab = this.dependencies.browser.tabs.identify(page)
    // A page that belongs to no tab has no lease to hold up, so its command runs untracked.
    return tab ? this.dependencies.control.of(tab.task.id).track(command) : command
  }

  inspect({ taskId, tabId, revision }: { taskId: string; tabId: string; revision: number }): BrowserTabState {
    const { browser, control } = this.dependencies
    const task = this.requireTask(taskId)
    // Called for its checks alone. An idle task, or one without a lease, can be inspected without
    // holding the browser.
    if ((control.get(taskId)?.phase ?? 'idle') !== 'idle') this.agentTarget(taskId, tabId)
    const { state } = task.requireTab(tabId)
    // The caller names the revision it saw: after a navigation from 4 to 5, a request with 4 fails
    // instead of describing another page.
    if (state.revision !== revision) throw new DesktopError('NAVIGATION_CHANGED', '网页已导航，请重新获取状态。')
    if (browser.questions.first(task)) throw new DesktopError('AUTH_REQUIRED', '请由用户完成网站认证。')
    // A copy, so that assigning to its fields doesn't alter the tab.
    return { ...state }
  }

  noteAgentActor(taskId: string, executionTaskId: string, { tabId, turnId }: { tabId?: string; turnId?: string } = {}) {
    const task = this.requireTask(taskId)
    // Looked up before the lease is touched, so an unknown tab fails without changing the
    // execution.
    const tab = tabId === undefined ? undefined : task.requireTab(tabId)
    this.dependencies.control.of(taskId).setExecution(executionTaskId, turnId)
    if (tab) tab.state.executionTaskId = executionTaskId
    this.dependencies.browser.changed(task)
  }

  /** Fails unless the lease's tab is fit to be given back. Returns the revision of the user's input. */
  assertResumeInput(taskId: string): number {
    const { browser, control, inputs } = this.dependencies
    const task = this.requireTask(taskId)
    browser.dependencies.assertAgentToolsEnabled()
    const tabId = control.get(taskId)?.tabId
    if (!tabId) throw new Error('TAB_NOT_ACTIVE')
    if (browser.questions.first(task)) throw new Error('AUTH_REQUIRED')
    const { error } = task.requireTab(tabId).state
    // The tab's own error code becomes the message, and can so reach the lease as the reason for a
    // failed resume.
    if (error) throw new Error(error.code)
    return inputs.assertUserIsIdle(task)
  }

  /** The click with which the user has finished in the page may be less than a second old. */
  async waitForResumeInput(taskId: string, operationId: string): Promise<void> {
    const { browser, control } = this.dependencies
    const { assertAgentToolsEnabled } = browser.dependencies
    // At 50 ms a round, 1500 ms allow about 30 tries. The deadline uses performance.now, which a
    // change of the system time doesn't move.
    const deadline = performance.now() + inputWaitMs
    while (true) {
      // Everything is tested again in each round, as the task, the setting or the lease may have
      // changed during the sleep.
      this.requireTask(taskId)
      assertAgentToolsEnabled()
      const lease = control.get(taskId)
      if (lease?.operationId !== operationId || !['human', 'resuming'].includes(lease.phase)) throw staleControl()
      try {
        // Once the lease is resuming, the input was judged already and the wait ends at once.
        if (lease.phase === 'human') this.assertResumeInput(taskId)
        return
      } catch (error) {
        // Only recent user input is worth waiting for; other failures are passed on immediately.
        if (messageOf(error) !== 'USER_INTERACTING' || performance.now() >= deadline) throw error
      }
      await new Promise(resolve => setTimeout(resolve, inputPollMs))
    }
  }

  private requireTask(taskId: string): BrowserTask {
    const { browser } = this.dependencies
    // Tested before the lookup, so a change of owner is reported as such and not as a closed task.
    if (!browser.isValid()) throw ownerMismatch()
    const task = browser.tasks.get(taskId)
    if (!task) throw new DesktopError('TAB_NOT_FOUND', '任务网页已关闭。')
    return task
  }
}
