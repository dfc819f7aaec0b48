import {
  type BrowserRecent,
  type BrowserTabState,
  type BrowserTaskState,
  blankAddress,
} from '../../common/browser/index.ts'
import { DesktopError, invalidInput } from '../../common/errors/index.ts'
import { Emitter } from '../../lib/pure/emitter.ts'
import { fieldsOf, isTextBetween } from '../../lib/pure/records.ts'
import { SerialQueue } from '../../lib/pure/waiting/serial-queue.ts'
import { AccountBrowser } from './account-browser.ts'
import { openAccountPartition } from './account-partition.ts'
import { ownerMismatch } from './browser-errors.ts'
import type { McpDownloadHook, McpPage, ResearchBrowserDependencies, ResearchBrowserEvents } from './dependencies.ts'
import type { HandOver } from './hand-over/hand-over.ts'
import { carryOut, readSiteAnswer } from './requests/carry-out.ts'
import type { BrowserTask } from './tabs/browser-task.ts'
import { stoppedError } from './tabs/tab-keeper.ts'

const ownerCheckMs = 500

type Fields = Record<string, unknown>

interface OpenTask {
  browser: AccountBrowser
  task: BrowserTask
}

/** The web tabs of every task, which the user and the agent share. It opens with its first request after a close. */
export class ResearchBrowser {
  readonly events = new Emitter<ResearchBrowserEvents>()
  /** Is offered each download before the user is asked. */
  mcpDownload: McpDownloadHook | undefined
  private readonly queue = new SerialQueue()
  private current: AccountBrowser | undefined
  /** Counts the closings, also those that found the browser closed while a request was opening it. */
  private generation = 0
  private closed: Promise<unknown> = Promise.resolve()
  private agentToolsEnabled = true

  constructor(private readonly dependencies: ResearchBrowserDependencies) {}

  /** The agent drives the pages while the user may, too: no tab is ever handed over. */
  get sharedAutomation(): boolean {
    return !this.dependencies.createHandOver
  }

  /** That of the signed-in account, while its browser is open. */
  get handOver(): HandOver | undefined {
    return this.current?.isValid() ? this.current.handOver : undefined
  }

  /** Takes a `ResearchBrowserRequest`, of which it checks every field. */
  async action(payload: unknown): Promise<BrowserTaskState> {
    const request = fieldsOf(payload)
    // It waits for the user and then for its page, which may hang: the request that closes the tab must get through.
    if (request.kind === 'pdf') return this.perform(request, await this.queue.run(() => this.openTask(request)))
    // These two must get past a request that waits.
    if (request.kind === 'answer') return this.answer(request)
    const hidden = request.kind === 'present' && !request.visible && this.current?.tasks.get(String(request.taskId))
    if (hidden) return this.hide(hidden, request)
    return this.queue.run(async () => this.perform(request, await this.openTask(request)))
  }

  async recents(): Promise<BrowserRecent[]> {
    return this.current?.recents.list() ?? []
  }

  renameTask(oldId: string, newId: string): void {
    const task = this.current?.tasks.get(oldId)
    if (task) this.current?.renameTask(task, newId)
  }

  deleteTask(taskId: string): void {
    const task = this.current?.tasks.get(taskId)
    if (task) this.current?.deleteTask(task)
    this.events.emit('collaboration')
  }

  /** Forgets what websites have stored for the signed-in account, also while the browser is closed. */
  async clearData(): Promise<void> {
    if (this.current?.isValid()) return this.current.clearData()
    const partition = await openAccountPartition(this.dependencies.shell.guests, this.dependencies.accountKey())
    await partition.clear().finally(() => partition.close())
  }

  /** Resolves when every task is stored. */
  async close(): Promise<void> {
    const browser = this.current
    this.events.emit('mcpRevoked')
    this.generation++
    this.current = undefined
    if (browser) this.closed = Promise.all([this.closed, browser.close()])
    this.events.emit('collaboration')
    await this.closed
  }

  setAgentToolsEnabled(enabled: boolean): void {
    if (enabled === this.agentToolsEnabled) return
    this.agentToolsEnabled = enabled
    if (!enabled) {
      this.events.emit('mcpRevoked')
      this.handOver?.toolsSwitchedOff()
    }
    this.events.emit('collaboration')
  }

  assertAgentToolsEnabled(): void {
    if (!this.agentToolsEnabled) throw new Error('BROWSER_TOOLS_DISABLED')
  }

  /** The task's website tabs. Each gets its page while there is room, the active one first, unless it was stopped. */
  async mcpPages(accountKey: string, taskId: string): Promise<McpPage[]> {
    const { browser, task } = await this.openForAgent(accountKey, taskId)
    const tabs = task.tabs.filter(tab => !tab.closing && tab.state.error !== stoppedError)
    try {
      for (const tab of [...tabs.filter(tab => tab === task.activeTab), ...tabs]) {
        if (!browser.tabs.isFull) browser.tabs.materialize(tab)
      }
      return tabs.flatMap(tab => (tab.guest ? tab.toMcpPage(tab.guest) : []))
    } finally {
      browser.emit(task)
    }
  }

  /** Opens a blank tab as the active one. */
  async mcpCreate(accountKey: string, taskId: string): Promise<McpPage> {
    const { browser, task } = await this.openForAgent(accountKey, taskId)
    const tab = browser.tabs.create(task, blankAddress)
    if (!tab.guest) throw new DesktopError('TAB_SUSPENDED', '请先激活网页标签。')
    return tab.toMcpPage(tab.guest)
  }

  mcpActivate(accountKey: string, taskId: string, tabId: string): void {
    const { browser, task } = this.requireTask(taskId, accountKey)
    browser.tabs.activate(task.requireTab(tabId))
  }

  /** The page isn't asked whether it wants to stay. */
  mcpClose(accountKey: string, taskId: string, tabId: string): void {
    const { browser, task } = this.requireTask(taskId, accountKey)
    browser.tabs.remove(task.requireTab(tabId))
  }

  /** Stops the task's pages after a call was broken off, since what it had begun might go on in them. */
  mcpQuiesce(accountKey: string, taskId: string): void {
    const browser = this.current
    const task = browser?.tasks.get(taskId)
    if (!task || browser?.accountKey !== accountKey) return
    for (const tab of task.tabs.filter(({ guest }) => guest)) {
      browser.tabs.suspend(tab)
      tab.state.error = stoppedError
    }
    browser.emit(task)
  }

  taskControlStates(): BrowserTaskState[] {
    const browser = this.current
    return browser?.isValid() ? [...browser.tasks.values()].map(task => browser.state(task)) : []
  }

  /** The tasks whose pages the agent holds, or has handed over. */
  collaborationStates(): BrowserTaskState[] {
    return this.agentToolsEnabled ? this.taskControlStates().filter(({ control }) => control !== 'idle') : []
  }

  validateAgentTab(taskId: string, tabId: string): BrowserTabState {
    return { ...this.requireTask(taskId).task.requireTab(tabId).state }
  }

  private answer(request: Fields): BrowserTaskState {
    const browser = this.requireOwner()
    const task = request.ownerEpoch === browser.epoch && browser.tasks.get(String(request.taskId))
    if (task) browser.handOver?.checkUserRequest(task, request)
    if (task && browser.questions.answer(task, request.challengeId, readSiteAnswer(request))) return browser.state(task)
    throw new DesktopError('NAVIGATION_CHANGED', '认证请求已失效。')
  }

  private hide(task: BrowserTask, request: Fields): BrowserTaskState {
    const browser = this.requireOwner()
    if (request.ownerEpoch !== browser.epoch) throw ownerMismatch('网页操作已失效。')
    browser.placement.withdraw(task)
    // Once more in its turn, or else an earlier `present` that still waits would show the page again.
    void this.queue.run(() => browser.placement.withdraw(task))
    return browser.state(task)
  }

  private async perform(request: Fields, { browser, task }: OpenTask): Promise<BrowserTaskState> {
    if (request.kind === 'state') return browser.state(task)
    browser.handOver?.checkUserRequest(task, request)
    await carryOut(browser, task, request)
    browser.emit(task)
    return browser.state(task)
  }

  private async openForAgent(accountKey: string, taskId: string): Promise<OpenTask> {
    if (!this.sharedAutomation || accountKey !== this.dependencies.accountKey()) throw new Error('OWNER_MISMATCH')
    await this.action({ kind: 'state', taskId })
    this.assertAgentToolsEnabled()
    return this.requireTask(taskId, accountKey)
  }

  private async openTask({ kind, taskId, ownerEpoch }: Fields): Promise<OpenTask> {
    if (!isTextBetween(taskId, 1, 200)) throw invalidInput('网页任务无效。')
    const accountKey = this.dependencies.accountKey()
    if (this.current && this.current.accountKey !== accountKey) void this.close()
    const { generation } = this
    const check = () => {
      if (generation !== this.generation || accountKey !== this.dependencies.accountKey()) throw ownerMismatch()
    }
    // The last writes of the browser that closed before must be read back.
    await this.closed
    // Also an open task is loaded, since the storage knows whether it may still be used. That is too slow for placing,
    // which comes with every frame of a resize.
    const placed = kind === 'present' ? this.current?.tasks.get(taskId) : undefined
    const stored = placed ? undefined : await this.dependencies.storage.load(taskId)
    check()
    const browser = this.current ?? (await this.openBrowser(accountKey, check))
    if (kind !== 'state' && ownerEpoch !== browser.epoch) throw ownerMismatch('网页操作已失效，请重新打开。')
    return { browser, task: browser.tasks.get(taskId) ?? browser.openTask(taskId, stored) }
  }

  private async openBrowser(accountKey: string, check: () => void): Promise<AccountBrowser> {
    const browser = new AccountBrowser(accountKey, {
      ...this.dependencies,
      events: this.events,
      mcpDownload: (...offer) => this.mcpDownload?.(...offer),
      action: request => this.action(request),
      enqueue: (request, work) => this.queue.run(async () => work((await this.openTask(request)).task)),
      assertAgentToolsEnabled: () => this.assertAgentToolsEnabled(),
    })
    try {
      await browser.open()
      check()
    } catch (error) {
      await browser.close()
      throw error
    }
    this.current = browser
    browser.timers.every(ownerCheckMs, () => browser.isValid() || this.close())
    return browser
  }

  private requireOwner(): AccountBrowser {
    if (!this.current?.isValid()) throw ownerMismatch('账号已切换，请重新打开网页。')
    return this.current
  }

  private requireTask(taskId: string, accountKey?: string): OpenTask {
    const browser = this.requireOwner()
    if (accountKey !== undefined && accountKey !== browser.accountKey) throw new Error('OWNER_MISMATCH')
    const task = browser.tasks.get(taskId)
    if (!task) throw new DesktopError('TAB_NOT_FOUND', '任务网页已关闭。')
    return { browser, task }
  }
}
