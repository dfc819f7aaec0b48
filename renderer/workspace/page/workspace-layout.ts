import { splitFromPx } from '../../composer/index.ts'
import type { CloudPlace } from './cloud-place.ts'

export type WorkspaceTab = 'chat' | 'files' | 'web' | 'apps'

export interface WorkspaceLayout extends CloudPlace {
  tab: WorkspaceTab
  /** Beside the apps. Files and the browser always have it there. */
  showConversation: boolean
  /** It is folded into a strip wherever it stands beside something. */
  conversationFolded: boolean
  /** Of the page's body. */
  availableWidth: number
  /** The project manager stands in the conversation's place: with one project, or with the list. */
  manager: { projectKey: string | null } | null
}

export function isWide({ availableWidth }: WorkspaceLayout): boolean {
  return availableWidth >= splitFromPx
}

export function isSplit(layout: WorkspaceLayout): boolean {
  const { tab, showConversation } = layout
  return tab !== 'chat' && (tab !== 'apps' || showConversation) && isWide(layout)
}

export function showsManager({ manager, computerManager }: WorkspaceLayout): boolean {
  return manager !== null || computerManager !== null
}

export function showsLocalSession(layout: WorkspaceLayout): boolean {
  return !showsManager(layout) && !layout.cloudTarget
}

/** The sidebar then tells what the notice above the local session would. The project manager does so by itself. */
export function hidesPageNotice({ cloudTarget, computerManager }: WorkspaceLayout): boolean {
  return Boolean(cloudTarget) || computerManager !== null
}

/** The local one. */
export function isConversationVisible(layout: WorkspaceLayout): boolean {
  const standsBeside = isSplit(layout) && !layout.conversationFolded
  return showsLocalSession(layout) && (layout.tab === 'chat' || standsBeside)
}
