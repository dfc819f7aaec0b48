import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import { keepUnchanged, perRevision, Store } from '../../base/index.ts'
import { type CloudComputersStore, readCloudComputers } from '../../remote/index.ts'
import { buildProjectList, type SidebarProjectEntry } from './project-entries.ts'
import { ProjectOrganizationStore } from './project-organization-store.ts'
import { SessionCatalog } from './session-catalog.ts'

class KnownProjects extends Store<{ projects?: ProjectRecord[] }> {
  take(projects: ProjectRecord[]): void {
    this.set({ projects })
  }
}

/** As a sidebar last read them. The sidebar of the next page shows them until its own read. */
export const knownProjectsOf = perRevision(() => new KnownProjects({}))

/** The ordered projects of a sidebar, with their sessions. Its owner reads the projects and hands them to `show`. */
export class ProjectList extends Store<{ entries: SidebarProjectEntry[]; isRead: boolean }> {
  readonly organization: ProjectOrganizationStore
  readonly catalog: SessionCatalog
  readonly computers: CloudComputersStore
  private readonly known: KnownProjects

  constructor(
    desktop: DesktopApi,
    readonly revision: number,
  ) {
    super({ entries: [], isRead: false })
    this.known = knownProjectsOf(revision)
    this.computers = readCloudComputers(revision)
    this.organization = new ProjectOrganizationStore(desktop, revision)
    this.catalog = new SessionCatalog(desktop, revision)
    this.arrange()
  }

  protected override onStart(): void {
    this.endWithView(
      this.organization.subscribe(() => this.arrange()),
      this.computers.subscribe(() => this.arrange()),
      this.organization.start(),
      this.catalog.start(),
    )
  }

  show(projects: ProjectRecord[]): void {
    if (this.ended || projects === this.known.state.projects) return
    this.known.take(projects)
    this.arrange()
  }

  /** In the user's own order, which goes before the desktop's. Returns whether it was done. */
  moveBefore(key: string, beforeKey: string): Promise<boolean> {
    const orderedKeys = this.state.entries.map(entry => entry.key)
    return this.organization.change({ kind: 'project.move', key, beforeKey, orderedKeys })
  }

  private arrange(): void {
    const { projects } = this.known.state
    const entries = buildProjectList(projects ?? [], this.computers.state.workspaces, this.organization.state.value)
    this.set({ entries: keepUnchanged(this.state.entries, entries), isRead: projects !== undefined })
  }
}
