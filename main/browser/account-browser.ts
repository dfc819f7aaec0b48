import { isDeepStrictEqual } from 'node:util'
import {
  type BrowserCommand,
  type BrowserTaskRecord,
  type BrowserTaskState,
  originLabel,
  type ResearchBrowserRequest,
} from '../../common/browser/index.ts'
import type { Emitter, Unsubscribe } from '../../lib/pure/emitter.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import type { Partition } from '../../shell/index.ts'
import { openAccountPartition } from './account-partition.ts'
import { ownerMismatch } from './browser-errors.ts'
import type { McpDownloadHook, ResearchBrowserDependencies, ResearchBrowserEvents } from './dependencies.ts'
import type { HandOver } from './hand-over/hand-over.ts'
import { WatchedMenu } from './menus/watched-menu.ts'
import { Downloads } from './pages/downloads.ts'
import { followPage } from './pages/follow-page.ts'
import { pageRules } from './pages/page-rules.ts'
import { SitePermissions } from './pages/site-permissions.ts'
import { SiteQuestions } from './pages/site-questions.ts'
import { RecentSites } from './recent-sites.ts'
import { CreatedTabs } from './requests/created-tabs.ts'
import { BrowserTask } from './tabs/browser-task.ts'
import { Placement } from './tabs/placement.ts'
import { RecordSaver } from './tabs/record-saver.ts'
import { TabKeeper } from './tabs/tab-keeper.ts'
import { restoreTaskRecord } from './tabs/task-record.ts'

interface AccountBrowserDependencies extends ResearchBrowserDependencies {
  events: Emitter<ResearchBrowserEvents>
  mcpDownload: McpDownloadHook
  /** Queues a request as if the window had sent it. */
  action(request: ResearchBrowserRequest): Promise<unknown>
  /** Does other work in a request's place in the queue. */
  enqueue<T>(request: Record<string, unknown>, work: (task: BrowserTask) => Promise<T>): Promise<T>
  assertAgentToolsEnabled(): void
}

/** All that the browser holds while it is open for one account. Closing drops it whole, so the next account gets none of it. */
export class AccountBrowser {
  readonly epoch: string
  readonly timers = new Timers()
  readonly tasks = new Map<string, BrowserTask>()
  readonly permissions = new SitePermissions()
  readonly createdTabs = new CreatedTabs()
  readonly tabs: TabKeeper
  readonly placement: Placement
  readonly questions: SiteQuestions
  readonly downloads: Downloads
  readonly recents: RecentSites
  readonly menu: WatchedMenu
  readonly handOver: HandOver | undefined
  private readonly saver: RecordSaver
  private readonly told = new WeakMap<BrowserTask, BrowserTaskState>()
  private partition: Partition | undefined
  private stopFollowingSize: Unsubscribe | undefined
  private isClosed = false

  constructor(
    readonly accountKey: string,
    readonly dependencies: AccountBrowserDependencies,
  ) {
    const { shell, window, storage, clock, newId, events } = dependencies
    const { timers } = this
    const emit = (task: BrowserTask) => this.emit(task)
    this.epoch = newId()
    this.menu = new WatchedMenu({ menus: shell.menus, timers })
    this.handOver = dependencies.createHandOver?.(this)
    this.questions = new SiteQuestions({
      timers,
      newId,
      changed: emit,
      asked: (task, message) => this.handOver?.questionAsked(task, message),
    })
    this.downloads = new Downloads({ dialogs: shell.dialogs, clock, newId, changed: emit })
    this.placement = new Placement({
      contentSize: () => window.contentSize(),
      isAsking: task => this.questions.first(task) !== undefined,
    })
    this.saver = new RecordSaver({
      timers,
      write: (taskId, record) => storage.save(accountKey, taskId, record),
      failed: task => this.notify(task, '网页标签恢复信息未能保存。'),
    })
    this.recents = new RecentSites({
      load: () => storage.recents(accountKey),
      store: entry => storage.recordRecent(accountKey, entry),
      isValid: () => this.isValid(),
      clock,
    })
    this.tabs = new TabKeeper({
      newId,
      createGuest: () => this.requirePartition().createGuest(),
      attached: (tab, guest) => {
        followPage(this, tab, guest)
        this.handOver?.follow(tab, guest)
        events.emit('mcpPagesChanged', tab.task.id, tab.toMcpPage(guest))
      },
      retired: ({ task, id }) => {
        this.handOver?.control.find(task.id)?.retireTab(id)
        events.emit('tabRetired', accountKey, task.id, id)
      },
      changed: task => this.changed(task),
    })
  }

  async open(): Promise<void> {
    this.partition = await openAccountPartition(this.dependencies.shell.guests, this.accountKey, pageRules(this))
    // The page may tell of its new area before the shell knows that the window has grown.
    this.stopFollowingSize = this.dependencies.window.events.on('resize', () => this.placement.position())
  }

  /** False from the moment that the account changes, which may be a while before anybody closes this. */
  isValid(): boolean {
    try {
      return (
        !this.isClosed && !this.dependencies.window.isDestroyed() && this.dependencies.accountKey() === this.accountKey
      )
    } catch {
      return false
    }
  }

  /** Its tabs start suspended. */
  openTask(taskId: string, stored: BrowserTaskRecord | undefined): BrowserTask {
    const task = new BrowserTask(taskId, restoreTaskRecord(stored, this.dependencies.newId))
    this.tasks.set(taskId, task)
    this.handOver?.taskOpened(task, stored?.collaboration)
    // Where agent and user share the pages, this drops a stored hand-over.
    if (stored?.collaboration) this.saver.save(task)
    return task
  }

  renameTask(task: BrowserTask, newId: string): void {
    const oldId = task.id
    this.tasks.delete(oldId)
    task.id = newId
    task.notice = undefined
    this.tasks.set(newId, task)
    this.handOver?.control.rename(oldId, newId)
    this.saver.save(task)
  }

  deleteTask(task: BrowserTask): void {
    this.tasks.delete(task.id)
    this.handOver?.control.remove(task.id)
    this.saver.forget(task)
    this.downloads.cancel({ task })
    this.placement.withdraw(task)
    for (const tab of task.tabs) this.tabs.suspend(tab)
  }

  state(task: BrowserTask): BrowserTaskState {
    return {
      ownerEpoch: this.epoch,
      taskId: task.id,
      control: 'idle',
      ...this.handOver?.stateOf(task),
      activeId: task.activeId,
      canRestore: task.closed.length > 0,
      find: task.activeTab?.find,
      tabs: task.tabs.map(({ state }) => ({ ...state })),
      downloads: this.downloads.of(task),
      challenge: this.questions.first(task),
      notice: task.notice,
    }
  }

  /** After a change of what is stored of the task. */
  changed(task: BrowserTask): void {
    this.saver.save(task)
    this.emit(task)
    this.dependencies.events.emit('collaboration')
  }

  /** After any change: places the pages, and tells the window. */
  emit(task: BrowserTask): void {
    if (!this.isValid() || this.tasks.get(task.id) !== task) return
    this.placement.position()
    const state = this.state(task)
    if (isDeepStrictEqual(state, this.told.get(task))) return
    this.told.set(task, state)
    this.dependencies.events.emit('event', { kind: 'state', state })
  }

  notify(task: BrowserTask, notice: string): void {
    if (task.notice === notice) return
    task.notice = notice
    this.emit(task)
  }

  /** For what the user has asked for: the same words as the last time show again, though they were dismissed. */
  notifyAnew(task: BrowserTask, notice: string): void {
    task.notice = undefined
    this.emit(task)
    this.notify(task, notice)
  }

  command(task: BrowserTask, command: BrowserCommand): void {
    if (this.isValid()) this.dependencies.events.emit('event', { kind: 'shortcut', taskId: task.id, command })
  }

  /** Of one origin or of all. Their pages end first, since a live one would write its data again. */
  async clearData(origin?: string): Promise<void> {
    for (const tab of this.tabs.live) {
      if (origin === undefined || originLabel(tab.state.url) === origin) this.tabs.suspend(tab)
    }
    this.downloads.cancel()
    try {
      await this.requirePartition().clear(origin)
      if (!this.isValid()) throw ownerMismatch()
      this.permissions.forgetAll()
    } finally {
      for (const task of this.tasks.values()) this.emit(task)
    }
  }

  /** Resolves when every task is stored. */
  async close(): Promise<void> {
    this.isClosed = true
    this.stopFollowingSize?.()
    this.menu.close()
    this.handOver?.control.clear()
    const saved = this.saver.flush()
    this.timers.close()
    for (const tab of this.tabs.live) this.tabs.suspend(tab)
    // The partition cancels its downloads. What else fails there ends with Chromium.
    await Promise.allSettled([saved, this.partition?.close()])
  }

  private requirePartition(): Partition {
    if (!this.partition || this.isClosed) throw ownerMismatch()
    return this.partition
  }
}
