import type { BrowserTabState, StoredTab } from '../../../common/browser/index.ts'
import type { FindResult, Guest } from '../../../shell/index.ts'
import type { McpPage } from '../dependencies.ts'
import type { BrowserTask } from './browser-task.ts'

/** What a tab shows while it has no page. */
export const withoutPage = { loading: false, back: false, forward: false, zoom: 1, suspended: true }

export class BrowserTab {
  readonly id: string
  readonly state: BrowserTabState
  /** None while the tab is suspended. */
  guest: Guest | undefined
  /** Where the user has sent its page, which hasn't got there yet. */
  awaitedUrl: string | undefined
  /** Its page has been asked to go, and may still want to stay. */
  closing = false
  /** Somebody has acted in its page since that was last refused a window. */
  wasUsed = false
  /** Login questions since the last page that loaded. */
  authAttempts = 0
  find: FindResult | undefined

  constructor(
    readonly task: BrowserTask,
    stored: StoredTab,
    readonly openerTabId?: string,
  ) {
    this.id = stored.id
    this.state = { ...stored, ...withoutPage, revision: 0 }
  }

  get isStartTab(): boolean {
    return this.state.kind === 'start'
  }

  toStored(): StoredTab {
    const { id, kind, url, title, executionTaskId } = this.state
    return { id, kind, url, title, ...(executionTaskId && { executionTaskId }) }
  }

  toMcpPage(contents: Guest): McpPage {
    return { id: this.id, contents, openerId: this.openerTabId }
  }
}
