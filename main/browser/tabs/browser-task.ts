import type { BrowserTaskRecord, StoredTab } from '../../../common/browser/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { BrowserTab } from './browser-tab.ts'

const closedTabsLimit = 20

/** The tabs of one task. Others hold the task and not its id, which changes when a draft becomes a session. */
export class BrowserTask {
  readonly tabs: BrowserTab[]
  /** Newest first. */
  readonly closed: StoredTab[]
  activeId: string | null
  notice: string | undefined
  collaboration: BrowserTaskRecord['collaboration']

  constructor(
    public id: string,
    record: BrowserTaskRecord,
  ) {
    this.tabs = record.tabs.map(stored => new BrowserTab(this, stored))
    this.closed = record.closed
    this.activeId = record.activeId
  }

  get activeTab(): BrowserTab | undefined {
    return this.tabs.find(({ id }) => id === this.activeId)
  }

  requireTab(tabId: unknown): BrowserTab {
    const tab = this.tabs.find(({ id, closing }) => id === tabId && !closing)
    if (!tab) throw new DesktopError('TAB_NOT_FOUND', '网页不存在或不属于此任务。')
    return tab
  }

  add(tab: BrowserTab, { background = false } = {}): void {
    this.tabs.push(tab)
    if (!background) this.activeId = tab.id
  }

  /** Moves a tab to the closed ones. Its right neighbour, or else the last tab, takes its place. */
  retire(tab: BrowserTab): void {
    const index = this.tabs.indexOf(tab)
    this.tabs.splice(index, 1)
    this.closed.unshift(tab.toStored())
    this.closed.splice(closedTabsLimit)
    if (this.activeId === tab.id) this.activeId = (this.tabs[index] ?? this.tabs.at(-1))?.id ?? null
  }

  toRecord(): BrowserTaskRecord {
    const { activeId, collaboration } = this
    const tabs = this.tabs.map(tab => tab.toStored())
    return { tabs, activeId, closed: structuredClone(this.closed), ...(collaboration && { collaboration }) }
  }
}
