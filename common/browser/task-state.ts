import type { BrowserLease } from '../workbench/index.ts'
import type { StoredTab } from './stored-records.ts'

export const zoomRange = { least: 0.5, most: 2 }

export interface TabError {
  code: string
  message: string
}

export interface BrowserTabState extends StoredTab {
  loading: boolean
  back: boolean
  forward: boolean
  /** Counts the documents that have begun to load. */
  revision: number
  zoom: number
  /** It has no live page. */
  suspended: boolean
  error?: TabError
}

export interface BrowserDownloadState {
  id: string
  tabId: string
  name: string
  /** In bytes. `total` is 0 while unknown. */
  received: number
  total: number
  status: 'progressing' | 'completed' | 'cancelled' | 'interrupted'
  /** Empty until it is completed. */
  path: string
}

/** What a website asks of the user. */
export interface SiteChallenge {
  id: string
  tabId: string
  kind: 'alert' | 'confirm' | 'prompt' | 'permission' | 'login' | 'certificate' | 'beforeunload'
  /** Who asks. */
  origin: string
  message: string
  /** Of a prompt. */
  defaultValue?: string
  /** The certificates to choose from. */
  options?: string[]
}

export interface SiteAnswer {
  accepted: boolean
  value?: string
  username?: string
  password?: string
  /** An index into the challenge's `options`. */
  choice?: number
}

export interface BrowserTaskState {
  /** New each time the browser opens. Every request but `state` repeats it. */
  ownerEpoch: string
  taskId: string
  control: BrowserLease['phase']
  /** The lease and its tab: absent where agent and user share the pages. */
  lease?: BrowserLease & { epoch: number }
  executionId?: string | null
  activeId: string | null
  canRestore: boolean
  /** Of the active tab. */
  find?: { matches: number; activeMatchOrdinal: number }
  tabs: BrowserTabState[]
  downloads: BrowserDownloadState[]
  challenge?: SiteChallenge
  notice?: string
}
