import type { BrowserRecent, BrowserTaskRecord, ResearchBrowserEvent } from '../../common/browser/index.ts'
import type { Clock } from '../../lib/pure/clock.ts'
import type { Guest, GuestDownload, MainWindow, Shell } from '../../shell/index.ts'
import type { AccountBrowser } from './account-browser.ts'
import type { HandOver } from './hand-over/hand-over.ts'

export interface BrowserStorage {
  /** Rejects for a task that isn't an open session of the signed-in account. */
  load(taskId: string): Promise<BrowserTaskRecord | undefined>
  save(accountKey: string, taskId: string, record: BrowserTaskRecord): Promise<void>
  recents(accountKey: string): Promise<BrowserRecent[]>
  recordRecent(accountKey: string, entry: BrowserRecent): Promise<void>
}

export interface ResearchBrowserDependencies {
  shell: Pick<Shell, 'guests' | 'dialogs' | 'menus' | 'clipboard' | 'system'>
  window: MainWindow
  /** Throws while nobody is signed in. */
  accountKey(): string
  storage: BrowserStorage
  clock: Clock
  newId(): string
  /** Makes agent and user take turns at the tabs. Without it, as in the application, they share them. */
  createHandOver?(browser: AccountBrowser): HandOver
}

/** A tab's live page, as the agent's automation gets it. */
export interface McpPage {
  /** The tab's. */
  id: string
  contents: Guest
  /** The tab whose page opened it. */
  openerId?: string
}

/** Returns the path under which the agent takes a download, or nothing to leave it to the user. */
export type McpDownloadHook = (taskId: string, page: McpPage, download: GuestDownload) => string | undefined

export interface ResearchBrowserEvents {
  /** For the window. */
  event: [event: ResearchBrowserEvent]
  /** A tab has got a new page. */
  mcpPagesChanged: [taskId: string, page: McpPage]
  tabRetired: [accountKey: string, taskId: string, tabId: string]
  /** The browser has closed, or the agent's tools were switched off. */
  mcpRevoked: []
  /** A request of the window about one of the task's tabs, or a key or click in one, be it the user's or the agent's. */
  used: [taskId: string]
  /** Something that the task overview may show has changed. */
  collaboration: []
}
