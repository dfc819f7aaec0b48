import { fieldsOf } from '../../lib/pure/records.ts'

/** Changes some of the `expanded` flags of a session's draft. */
export interface ViewStatePatch {
  sessionId: string
  patch: Record<string, boolean>
}

export interface ViewStateRequest extends ViewStatePatch {
  /** The account's. */
  revision: number
}

export const appsLayoutApps = ['literature', 'plugins', 'sandbox', 'skills'] as const
export type AppsLayoutApp = (typeof appsLayoutApps)[number]

/** The apps in a project's sidebar, in their order. */
export interface AppsLayout {
  version: 1
  apps: AppsLayoutApp[]
}

export function normalizeAppsLayout(layout: unknown): AppsLayout {
  return {
    version: 1,
    apps: [...new Set(appsOfLayout(layout))].flatMap(id => appsLayoutApps.filter(app => app === id)),
  }
}

/** The list as it came, or nothing for what is no layout. */
export function appsOfLayout(layout: unknown): unknown[] | undefined {
  const { version, apps } = fieldsOf(layout)
  return version === 1 && Array.isArray(apps) && apps.length <= 32 ? apps : undefined
}

export interface AppsLayoutRequest {
  /** The account's. */
  revision: number
  projectId: string | null
  /** Without it the request only reads. */
  layout?: AppsLayout
}

/** How the user left a project's file tree. Paths are relative to the project's folder, which is the empty one. */
export interface FileTreeView {
  expanded: Record<string, boolean>
  selected: string
  scrollTop: number
  /** Hidden files are shown. */
  hidden: boolean
  /** The tree's own pane, when it stands alone and when it stands beside a preview. */
  directory?: { singleCollapsed?: boolean; splitCollapsed?: boolean; width?: number }
}

export interface FileTreeViewRequest {
  projectId: string
  /** Without it the request only reads. */
  view?: FileTreeView
}
