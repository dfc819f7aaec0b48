/*
 * Ties the lease of each task to its tabs: who may act, which tab is locked, and when the agent
 * has to stop. `BrowserExecutionControl` keeps the leases, and each change comes back through
 * `leaseChanged`, which drops outdated inputs, stores the lease with the task and sets the locks
 * anew. Crashes, questions and switched-off tools end in `pauseQuietly`. User requests pass
 * through `checkUserRequest`, which throws if they would disturb the agent.
 */
import type { BrowserTaskState } from '../../../common/browser/index.ts'
import type { BrowserLease } from '../../../common/workbench/index.ts'
import type { Guest } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import { readOnly } from '../browser-errors.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'
import type { BrowserTask } from '../tabs/browser-task.ts'
import { BrowserExecutionControl } from './control/browser-execution-control.ts'
import { type BrowserControlLease, isDriven } from './control/lease.ts'
import { AgentDriver } from './driving/agent-driver.ts'
import { TabInputs } from './driving/tab-inputs.ts'
import { pageDialogRule } from './page-dialogs.ts'

/**
 * What the user may still do with a locked tab.
 */
const harmlessTabKinds: unknown[] = ['activate', 'copyURL', 'external']
const switchOffLimitMs = 120_000

/** Makes agent and user take turns at the tabs of one account's browser. The browser tells it what happens. */
export class HandOver {
  readonly control: BrowserExecutionControl
  readonly driver: AgentDriver
  readonly inputs: TabInputs
  readonly answerDialog: ReturnType<typeof pageDialogRule>
  /**
   * Counts changes instead of keeping values: going from 1 to 1.25 and back adds two, although the
   * zoom looks untouched.
   */
  private readonly zoomRevisions = new WeakMap<Guest, number>()

  constructor(private readonly browser: AccountBrowser) {
    const { clock, newId } = browser.dependencies
    // The callbacks here read `this.control` and `this.inputs`, which are assigned further down,
    // so they must not be called before the constructor has got that far.
    const control = new BrowserExecutionControl({ clock, newId, changed: lease => this.leaseChanged(lease) })
    const inputs = new TabInputs({ control, timers: browser.timers, isLocked: tab => this.isLocked(tab) })
    this.control = control
    this.inputs = inputs
    this.driver = new AgentDriver({
      browser,
      control,
      inputs,
      zoomRevisionOf: page => this.zoomRevisions.get(page) ?? 0,
    })
    this.answerDialog = pageDialogRule(browser)
  }

  stateOf(task: BrowserTask): Pick<BrowserTaskState, 'control' | 'lease' | 'executionId'> {
    const lease = this.control.get(task.id)
    return { control: lease?.phase ?? 'idle', lease, executionId: lease?.tabId }
  }

  isDriving(task: BrowserTask): boolean {
    return isDriven(this.control.get(task.id))
  }

  /**
   * The lease may name a tab while nobody drives it, so both conditions are needed.
   */
  isLocked({ task, id }: BrowserTab): boolean {
    return this.isDriving(task) && this.control.get(task.id)?.tabId === id
  }

  /** The user may look at what the agent drives, but not disturb it. */
  checkUserRequest(task: BrowserTask, { kind, tabId, menu }: Record<string, unknown>): void {
    // Undefined if the request names no tab of this task; the last check then does not apply.
    const tab = task.tabs.find(({ id }) => id === tabId)
    const isAboutTask = kind === 'answer' || kind === 'download' || (kind === 'menu' && menu === 'more')
    if (isAboutTask && this.isDriving(task)) throw readOnly()
    // Looks at the leases of all tasks, not just this one, because clearing would hit a driven tab
    // elsewhere too.
    if (kind === 'clearData' && this.control.all().some(isDriven)) throw readOnly()
    if (tab && this.isLocked(tab) && !harmlessTabKinds.includes(kind)) throw readOnly()
  }

  /** A hand-over that a restart has broken off is the user's to end. */
  taskOpened(task: BrowserTask, stored: BrowserLease | undefined): void {
    // A lease that already exists is newer than the stored one and must not be overwritten.
    if (!stored || this.control.get(task.id)) return
    // The stored tab may no longer exist; the lease is then restored without one.
    const tabId = task.tabs.find(({ id }) => id === stored.tabId)?.id ?? null
    this.control.of(task.id).restore(tabId, stored.executionTaskId)
  }

  follow(tab: BrowserTab, guest: Guest): void {
    let { zoom } = guest.state
    // `leaseChanged` reaches only tabs that have a guest, so one that arrives later must take on
    // the lock here.
    guest.setLocked(this.isLocked(tab))
    this.inputs.follow(tab, guest)
    guest.events.on('changed', () => {
      // `changed` may fire for other reasons, so the zoom is compared with the last one seen.
      if (guest.state.zoom !== zoom) this.zoomRevisions.set(guest, (this.zoomRevisions.get(guest) ?? 0) + 1)
      zoom = guest.state.zoom
    })
    for (const name of ['crashed', 'unresponsive'] as const) {
      guest.events.on(name, () => {
        // Trouble in a tab that the agent does not hold leaves the lease alone.
        if (this.isLocked(tab)) void this.control.of(tab.task.id).pauseQuietly('recovery', tab.state.error?.message)
      })
    }
  }

  questionAsked({ id }: BrowserTask, message: string): void {
    const control = this.control.find(id)
    // Without a lease, or with an idle one, there is nothing to take from the agent.
    if (control && control.lease.phase !== 'idle') void control.pauseQuietly('auth_required', message)
  }

  toolsSwitchedOff(): void {
    for (const { taskId } of this.control.all().filter(isDriven)) {
      void this.control.of(taskId).pauseQuietly('recovery', '网页工具已在设置中停用。', switchOffLimitMs)
    }
  }

  private leaseChanged(lease: BrowserControlLease): void {
    const task = this.browser.tasks.get(lease.taskId)
    if (!task) return
    this.inputs.abandonOtherEpochs(task, lease.epoch)
    // An idle lease is kept as none, so nothing is restored from it later.
    task.collaboration = lease.phase === 'idle' ? undefined : lease
    // Goes through all tabs, so that one the lease has left is unlocked as well. `isLocked` asks
    // the control, which must therefore hold the new lease already.
    for (const tab of task.tabs) tab.guest?.setLocked(this.isLocked(tab))
    this.browser.changed(task)
  }
}
