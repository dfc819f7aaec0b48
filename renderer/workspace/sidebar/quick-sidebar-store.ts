/*
 * Keeps the project list for the sidebar outside the workspace and turns choices into navigation.
 * Starting it subscribes to projects, preferences, change notices and cloud operations, then reads
 * the local projects through the desktop. Notices go through one merged request and never start a
 * read beside a running one; a failed read sets a timer to try again. Edits are saved directly, to
 * the cloud or the desktop, while opening something only sends a request to the workspace page.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import {
  askDesktop,
  askDesktopOrThrow,
  type CancelTimer,
  LatestRun,
  type Navigate,
  Store,
  type WorkspaceRequest,
} from '../../base/index.ts'
import { CloudSidebarOperationRunner } from '../../remote/index.ts'
import { mergedRefresh, onChangeNotice } from '../projects/change-notices.ts'
import { cloudTargetOf, saveCloudProject } from '../projects/cloud-projects.ts'
import type { ProjectFields, SidebarProjectEntry } from '../projects/project-entries.ts'
import { ProjectList } from '../projects/project-list.ts'
import type { ProjectDestination, Sidebar } from './sidebar.ts'
import type { SidebarPreferencesStore } from './sidebar-preferences-store.ts'

interface QuickSidebarDependencies {
  desktop: DesktopApi
  revision: number
  preferences: SidebarPreferencesStore
  navigate: Navigate
}

/**
 * The wait after a failed read, in milliseconds: 15 seconds.
 */
const retryAfterMs = 15_000

/** The sidebar beside every page but the workspace. Each choice becomes a request to that page. */
export class QuickSidebarStore extends Store<{ error: string; refreshing: boolean }> implements Sidebar {
  readonly projects: ProjectList
  readonly preferences: SidebarPreferencesStore
  private readonly cloudOperations: CloudSidebarOperationRunner
  /**
   * The signal and timers used by these fields come from Store, whose constructor has run before
   * they are set.
   */
  private readonly reads = new LatestRun(this.signal)
  private readonly requestRead = mergedRefresh(this.timers, () => this.readUnlessReading())
  private reading = false
  private readAgain = false
  private cancelRetry?: CancelTimer

  constructor(private readonly dependencies: QuickSidebarDependencies) {
    super({ error: '', refreshing: false })
    this.projects = new ProjectList(dependencies.desktop, dependencies.revision)
    this.preferences = dependencies.preferences
    // A catalog that comes with a cloud operation goes straight to the computers' store. Nothing
    // is done here for something newly created.
    const listeners = { onCatalog: this.projects.computers.accept, onCreated() {} }
    this.cloudOperations = new CloudSidebarOperationRunner(dependencies.revision, listeners)
  }

  /**
   * What is started or observed here is handed to endWithView. The first read comes last, when the
   * listeners are in place, so a change during it is noticed.
   */
  protected override onStart(): void {
    const { desktop } = this.dependencies
    this.endWithView(this.projects.start(), this.preferences.observe(), onChangeNotice(desktop, this.requestRead))
    this.endWithView(this.cloudOperations.start(), this.projects.computers.watch(true))
    void this.read()
  }

  /**
   * Renews all sources at once: session pages, cloud computers, a cloud operation in doubt and the
   * local projects. The promise follows only the local read, which also clears `refreshing`.
   */
  refresh(): Promise<void> {
    this.set({ refreshing: true })
    this.projects.catalog.invalidate()
    this.projects.computers.refresh()
    this.cloudOperations.retry()
    return this.read()
  }

  /**
   * Each request gets an id of its own, so that the same choice made twice gives two different
   * requests.
   */
  request(wish: Omit<WorkspaceRequest, 'id'>): void {
    void this.dependencies.navigate('/workspace', { state: { workspaceRequest: { id: newId(), ...wish } } })
  }

  open({ key }: SidebarProjectEntry, destination: ProjectDestination): void {
    this.request({ projectKey: key, ...destination })
  }

  /**
   * A project with a cloud target is saved by the operation runner, whose result is passed on. For
   * a local one the desktop's answer holds the new projects, which are shown without another read;
   * a failure is thrown to the caller.
   */
  async saveProject(project: SidebarProjectEntry, fields: ProjectFields): Promise<boolean> {
    const target = cloudTargetOf(project)
    if (target) return saveCloudProject(this.cloudOperations, target, fields)
    const save = () => this.dependencies.desktop.workbench({ kind: 'projectUpdate', id: project.id, ...fields })
    const { projects } = await askDesktopOrThrow(save, '保存失败，请重试。')
    this.projects.show(projects)
    return true
  }

  /**
   * A notice during a read is only remembered, since that read may have begun before the change.
   * Three notices in that time set the same flag and lead to one further request.
   */
  private readUnlessReading(): void {
    if (this.reading) this.readAgain = true
    else void this.read()
  }

  private read(): Promise<void> {
    this.reading = true
    return this.reads.run(
      () => askDesktop(() => this.dependencies.desktop.workbench({ kind: 'homeSnapshot' }), '项目读取失败'),
      result => {
        // After a failure the projects read earlier stay on show beside the error.
        if (result.ok) this.projects.show(result.value.projects)
        this.set({ error: result.ok ? '' : result.message, refreshing: false })
        // Nothing tells that an outage has ended.
        this.cancelRetry?.()
        // The earlier timer is cancelled first, so at most one retry waits. If a read fails at 0 s
        // and one started by a notice succeeds at 5 s, nothing is left to fire at 15 s.
        if (!result.ok) this.cancelRetry = this.timers.after(retryAfterMs, this.requestRead)
        if (this.readAgain) this.requestRead()
        this.reading = false
        this.readAgain = false
      },
    )
  }
}
