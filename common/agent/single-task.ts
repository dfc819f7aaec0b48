export interface RecentWorkspace {
  path: string
  name: string
  /** An ISO time. */
  usedAt: string
}

/** An earlier thread of the selected workspace. */
export interface ThreadHistoryEntry {
  id: string
  preview: string
}
