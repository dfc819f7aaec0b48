import type { WorkspaceRequest } from '../../base/index.ts'
import type { ProjectFields, SidebarProjectEntry } from '../projects/project-entries.ts'
import type { ProjectList } from '../projects/project-list.ts'
import type { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

export type ProjectDestination = Pick<WorkspaceRequest, 'session' | 'newTopic' | 'files'>

/** What the project tree needs of the sidebar in which it stands. */
export interface Sidebar {
  readonly projects: ProjectList
  readonly preferences: SidebarPreferencesStore
  open(project: SidebarProjectEntry, destination: ProjectDestination): void
  /** Returns whether it was carried out, or rejects with the words to show. */
  saveProject(project: SidebarProjectEntry, fields: ProjectFields): Promise<boolean>
}
