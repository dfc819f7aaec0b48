import { blankAddress, type TabError } from '../../../common/browser/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { messageOf } from '../../../lib/pure/text/message-of.ts'
import type { Guest, GuestEnding, PopupRequest } from '../../../shell/index.ts'
import { BrowserTab, withoutPage } from './browser-tab.ts'
import type { BrowserTask } from './browser-task.ts'
import { newStoredTab } from './task-record.ts'

const livePageLimit = 24

export const stoppedError: TabError = { code: 'BROWSER_STOPPED', message: '网页操作已停止，可手动刷新此标签。' }

interface TabKeeperDependencies {
  createGuest(): Guest
  newId(): string
  /** The tab has got this page, which has told of nothing yet. */
  attached(tab: BrowserTab, guest: Guest): void
  retired(tab: BrowserTab): void
  /** Something has changed that is stored, placed or shown. */
  changed(task: BrowserTask): void
}

/** Opens and closes tabs, gives them their pages and takes those away. */
export class TabKeeper {
  private readonly liveTabs = new Map<Guest, BrowserTab>()

  constructor(private readonly dependencies: TabKeeperDependencies) {}

  get isFull(): boolean {
    return this.liveTabs.size >= livePageLimit
  }

  get live(): BrowserTab[] {
    return [...this.liveTabs.values()]
  }

  identify(guest: Guest): BrowserTab | undefined {
    return this.liveTabs.get(guest)
  }

  checkCapacity(task: BrowserTask): void {
    if (!this.isFull) return
    throw new DesktopError('BROWSER_CAPACITY', '已达到网页保活上限，请关闭或复用本任务的网页。', {
      active_count: this.liveTabs.size,
      limit: livePageLimit,
      task_tab_ids: task.tabs.filter(({ guest }) => guest).map(({ id }) => id),
    })
  }

  /** Without an address, a start tab. A refusal leaves the task as it was. */
  create(task: BrowserTask, url?: string, placing?: { background: boolean }): BrowserTab {
    const guest = url ? this.createGuest(task) : undefined
    const tab = new BrowserTab(task, newStoredTab(this.dependencies.newId(), url))
    task.add(tab, placing)
    if (guest) this.attachAndLoad(tab, guest)
    this.dependencies.changed(task)
    return tab
  }

  /** The window that a page has opened, which loads by itself. */
  adopt({ task, id }: BrowserTab, guest: Guest, { url, background }: PopupRequest): void {
    const tab = new BrowserTab(task, newStoredTab(this.dependencies.newId(), url), id)
    tab.state.loading = url !== blankAddress
    task.add(tab, { background })
    this.attach(tab, guest)
    this.dependencies.changed(task)
  }

  /** Sends a tab that has no page to another address. A start tab becomes a website. */
  materializeAt(tab: BrowserTab, url: string): void {
    const guest = this.createGuest(tab.task)
    Object.assign(tab.state, newStoredTab(tab.id, url))
    this.attachAndLoad(tab, guest)
    this.dependencies.changed(tab.task)
  }

  /** Returns the tab's page, which a suspended tab gets now. A start tab has none. */
  materialize(tab: BrowserTab): Guest | undefined {
    if (!tab.guest && !tab.isStartTab && !tab.closing) this.attachAndLoad(tab, this.createGuest(tab.task))
    return tab.guest
  }

  activate(tab: BrowserTab): void {
    tab.task.activeId = tab.id
    this.dependencies.changed(tab.task)
  }

  /** Closes the page without asking it. The tab stays. */
  suspend(tab: BrowserTab): void {
    const { guest } = tab
    if (!guest) return
    this.liveTabs.delete(guest)
    tab.guest = undefined
    tab.closing = false
    tab.find = undefined
    Object.assign(tab.state, withoutPage)
    guest.close()
  }

  /** Closes the tab unless its page has unsaved work and the user wants to stay. */
  async requestRemoval(tab: BrowserTab): Promise<void> {
    if (!tab.guest) return this.remove(tab)
    tab.closing = true
    if (!(await tab.guest.requestClose())) tab.closing = false
  }

  remove(tab: BrowserTab): void {
    const { task } = tab
    this.suspend(tab)
    this.dependencies.retired(tab)
    task.retire(tab)
    if (task.activeTab) this.materializeOrExplain(task.activeTab)
    else this.create(task)
    this.dependencies.changed(task)
  }

  private materializeOrExplain(tab: BrowserTab): void {
    try {
      this.materialize(tab)
    } catch (error) {
      if (error instanceof DesktopError) tab.task.notice = messageOf(error)
    }
  }

  private createGuest(task: BrowserTask): Guest {
    this.checkCapacity(task)
    return this.dependencies.createGuest()
  }

  private attachAndLoad(tab: BrowserTab, guest: Guest): void {
    this.attach(tab, guest)
    // A new page is blank already, and loading that again would call off the agent's first navigation.
    if (tab.state.url !== blankAddress) guest.load(tab.state.url)
  }

  private attach(tab: BrowserTab, guest: Guest): void {
    this.liveTabs.set(guest, tab)
    tab.guest = guest
    tab.state.suspended = false
    if (tab.state.error === stoppedError) tab.state.error = undefined
    guest.events.on('destroyed', ending => tab.guest === guest && this.pageEnded(tab, ending))
    this.dependencies.attached(tab, guest)
  }

  private pageEnded(tab: BrowserTab, ending: GuestEnding): void {
    if (ending !== 'lost' || tab.closing) {
      this.remove(tab)
      return
    }
    // Nobody meant to close it: the window's page or Chromium has gone.
    this.suspend(tab)
    this.dependencies.changed(tab.task)
  }
}
