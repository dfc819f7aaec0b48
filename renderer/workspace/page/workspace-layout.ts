export type WorkspaceTab = 'chat' | 'files' | 'web'

export interface WorkspaceLayout {
  tab: WorkspaceTab
  /** Of the page's body. */
  availableWidth: number
  /** The project manager stands in the conversation's place: with one project, or with the list. */
  manager: { projectKey: string | null } | null
}

const splitFromPx = 720

export function isSplit({ tab, availableWidth }: WorkspaceLayout): boolean {
  return tab !== 'chat' && availableWidth >= splitFromPx
}

export function isConversationVisible(layout: WorkspaceLayout): boolean {
  return !layout.manager && (layout.tab === 'chat' || isSplit(layout))
}
