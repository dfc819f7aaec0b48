import type { McpPage } from '../../dependencies.ts'

/** The tabs of one task. Every operation may refuse. */
export interface TaskBrowserHost {
  /** Whether the connection may still act. */
  valid(): boolean
  version(): Promise<{ chrome: string; userAgent: string }>
  pages(): Promise<McpPage[]>
  createPage(): Promise<McpPage>
  closePage(tabId: string): void
  activatePage(tabId: string): void
}

export interface DownloadStart {
  guid: string
  url: string
  suggestedFilename: string
}

export interface DownloadProgress {
  guid: string
  state: 'inProgress' | 'completed' | 'canceled'
  receivedBytes: number
  totalBytes: number
}
