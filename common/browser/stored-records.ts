import type { BrowserLease } from '../workbench/index.ts'

export const startTabTitle = '新标签页'
export const browserRecentsLimit = 12

export interface StoredTab {
  id: string
  kind: 'start' | 'website'
  /** Empty for a start tab. */
  url: string
  title: string
  /** The agent that last drove it. */
  executionTaskId?: string
}

export interface BrowserTaskRecord {
  tabs: StoredTab[]
  activeId: string | null
  /** Newest first. */
  closed: StoredTab[]
  /** Only where agent and user take turns, and only while the lease isn't idle. */
  collaboration?: BrowserLease
}

/** One for each origin. */
export interface BrowserRecent {
  url: string
  title: string
  /** A data address. */
  icon?: string
  /** Milliseconds since 1970. */
  visitedAt: number
}

/** Start tabs and the like aren't counted. */
export function countWebTabs(record: Pick<BrowserTaskRecord, 'tabs'> | undefined): number {
  return record?.tabs.filter(({ kind, url }) => kind !== 'start' && /^https?:/i.test(url)).length ?? 0
}
