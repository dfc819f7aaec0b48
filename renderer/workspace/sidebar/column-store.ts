/*
 * Holds the state of the workspace sidebar and carries out its actions. Commands go to the page's
 * workbench, cloud operations or moves, and a successful one marks the session catalog as out of
 * date, so that lists are read again. Once started, the store also follows the workbench view, the
 * page, the preferences and the route: it records which session is open, notices changes of the
 * session list and turns to the recycle bin on request. Search text is kept at once, while the
 * query derived from it waits for a pause in typing.
 */
import { projectKeyOf } from '../../../common/projects/index.ts'
import type { WorkbenchView } from '../../../common/workbench/index.ts'
import { type CancelTimer, type Navigation, Store } from '../../base/index.ts'
import { hidesPageNotice } from '../page/workspace-layout.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { cloudTargetOf, saveCloudProject } from '../projects/cloud-projects.ts'
import { type ProjectFields, queryOf, type SidebarProjectEntry } from '../projects/project-entries.ts'
import type { ProjectList } from '../projects/project-list.ts'
import type { ViewRequest } from '../workbench/request-classes.ts'
import type { ProjectDestination, Sidebar } from './sidebar.ts'
import type { SidebarPreferencesStore, SidebarView } from './sidebar-preferences-store.ts'

interface Search {
  text: string
  /** Follows `text` once the typing rests. */
  query: string
  /** The one project that is searched. */
  scope?: SidebarProjectEntry
}

interface ColumnState {
  view: SidebarView
  /** Null while it is closed. */
  search: Search | null
  /**
   * Set by `report` after an action, and emptied by the next one that succeeds or by `retry`.
   */
  actionError: string
  refreshing: boolean
  /**
   * Renewed once a minute while the store runs, so that what is drawn from it doesn't stand still.
   */
  now: number
}

interface ColumnDependencies {
  page: WorkspaceStore
  preferences: SidebarPreferencesStore
  router: Navigation['router']
}

const searchDelayMs = 200

/** The workspace page's sidebar: the project tree, or the recycle bin. */
export class ColumnStore extends Store<ColumnState> implements Sidebar {
  readonly page: WorkspaceStore
  readonly projects: ProjectList
  readonly preferences: SidebarPreferencesStore
  private readonly router: Navigation['router']
  /**
   * The tree's search while the recycle bin is shown. `switchView` puts it back.
   */
  private searchOfTree: Search | null = null
  private cancelSearch?: CancelTimer
  /**
   * The view last dealt with, for comparison in `followView`.
   */
  private lastView: WorkbenchView | null = null

  constructor({ page, preferences, router }: ColumnDependencies) {
    super({ view: 'projects', search: null, actionError: '', refreshing: false, now: Date.now() })
    this.page = page
    this.projects = page.projects
    this.preferences = preferences
    this.router = router
  }

  protected override onStart(): void {
    this.endWithView(
      this.preferences.observe(),
      this.preferences.subscribe(() => this.recordOpenSession()),
      this.page.workbench.subscribe(() => this.followView()),
      this.page.subscribe(() => this.recordOpenSession()),
      this.router.subscribe(() => this.followRoute()),
    )
    this.timers.every(60_000, () => this.set({ now: Date.now() }))
    // The subscriptions report later changes; these two calls take in the view and route that are
    // there already.
    this.followView()
    this.followRoute()
  }

  openSearch(scope?: SidebarProjectEntry): void {
    // Text typed before survives, but `scope` comes last and is replaced even by undefined.
    // Opening without a project thus widens a search that was limited to one.
    this.set({ search: { text: '', query: '', ...this.state.search, scope } })
  }

  closeSearch(): void {
    this.set({ search: null })
  }

  type(text: string): void {
    // The former query stays until the typing rests, so the results don't change with each letter.
    this.set({ search: { query: '', ...this.state.search, text } })
    // Starts the wait afresh. With letters at 0 and 150 ms the query follows at 350 ms. If the
    // search is closed meanwhile, `settled` passes the null on and it stays closed.
    this.cancelSearch?.()
    this.cancelSearch = this.timers.after(searchDelayMs, () => this.set({ search: settled(this.state.search) }))
  }

  switchView(): void {
    if (this.state.view === 'projects') this.showRecycleBin()
    else this.set({ view: 'projects', search: this.searchOfTree })
  }

  async refresh(): Promise<void> {
    this.set({ refreshing: true })
    this.projects.catalog.invalidate()
    this.projects.computers.refresh()
    this.page.cloudOperations.retry()
    // Just this step is awaited, so `refreshing` ends with the workbench and not with the catalog
    // or the computers.
    await this.page.workbench.refresh()
    this.set({ refreshing: false })
  }

  async retry(): Promise<void> {
    this.set({ actionError: '' })
    // Reading again would never clear it.
    if (hidesPageNotice(this.page.state)) this.page.workbench.setError('')
    await Promise.all([this.refresh(), this.preferences.retry()])
  }

  open({ id, cloud }: SidebarProjectEntry, destination: ProjectDestination): void {
    // `computerId` follows the spread, so the project's own computer wins over one in
    // `destination`. It is undefined for a local project.
    void this.page.moves.open(id, { ...destination, computerId: cloud?.computer.id })
  }

  /**
   * Gives true when saved. A local failure with a message is thrown for the dialog to show, and
   * one without a message gives false.
   */
  async saveProject(project: SidebarProjectEntry, fields: ProjectFields): Promise<boolean> {
    const { workbench, cloudOperations } = this.page
    const target = cloudTargetOf(project)
    if (target) return saveCloudProject(cloudOperations, target, fields)
    if (await workbench.execute({ kind: 'projectUpdate', id: project.id, ...fields })) return true
    // The dialog covers the page's notice, so the failure is told there instead.
    const { error } = workbench.state
    // The message has been read above; clearing it first would lose it.
    workbench.setError('')
    if (error) throw new Error(error)
    return false
  }

  /** Returns whether it was done. */
  async perform(request: ViewRequest): Promise<boolean> {
    const isDone = this.report(await this.page.workbench.execute(request))
    if (isDone) this.projects.catalog.invalidate()
    return isDone
  }

  async moveToFront({ id, key }: SidebarProjectEntry): Promise<void> {
    // The first project other than this one, or null if there is none. Skipping itself matters
    // when it already is at the front.
    const beforeId = this.page.workbench.state.view?.projects.find(other => other.id !== id)?.id ?? null
    const isMoved = await this.perform({ kind: 'projectMove', id, beforeId })
    // Whoever has moved projects in the manager wouldn't see that.
    const { organization, state } = this.projects
    // Without placements the user has made no order by hand, and the first move is enough. The
    // entries are looked at after that move, so this is the order as it then stands.
    const first = organization.state.value.placements.length > 0 && state.entries.find(other => other.key !== key)
    if (isMoved && first) this.report(await this.projects.moveBefore(key, first.key))
  }

  private report(isDone: boolean): boolean {
    this.set({ actionError: isDone ? '' : '操作未完成，请核对当前状态后重试。' })
    return isDone
  }

  private showRecycleBin(): void {
    // Saved only when coming from the tree. A second call while the bin is shown would otherwise
    // overwrite the tree's search with the bin's. Settling it brings along text whose delay hasn't
    // passed yet.
    if (this.state.view === 'projects') this.searchOfTree = settled(this.state.search)
    this.set({ view: 'recycle', search: null })
  }

  private followRoute(): void {
    if (this.router.state.location.state?.workspaceRequest?.recycle) this.showRecycleBin()
  }

  private followView(): void {
    const { view } = this.page.workbench.state
    const before = this.lastView
    // The workbench also reports changes that leave the view as it was, and those end here.
    if (view === before) return
    this.lastView = view
    // The first view has nothing to be compared with and so invalidates nothing.
    if (view && before && listChanged(before, view)) this.projects.catalog.invalidate()
    this.recordOpenSession()
  }

  private recordOpenSession(): void {
    // An open cloud session takes precedence over the local view. Without a project or a session
    // there is nothing to record.
    const { cloudTarget } = this.page.state
    const { projectId, sessionId } = cloudTarget ?? this.page.workbench.state.view ?? {}
    if (!projectId || !sessionId) return
    this.preferences.recordOpenSession(projectKeyOf(projectId, cloudTarget?.computerId), sessionId)
  }
}

/**
 * Brings the query up to date with the text, and leaves a closed search closed.
 */
function settled(search: Search | null): Search | null {
  return search && { ...search, query: queryOf(search.text) }
}

/**
 * Tells whether sessions of the same project were added, removed, reordered, renamed or archived.
 * A mere change of status doesn't count, and neither does a switch to another project. Comparing
 * the arrays by identity first spares writing out both lists when they are the same.
 */
function listChanged(before: WorkbenchView, after: WorkbenchView): boolean {
  const outline = ({ sessions }: WorkbenchView) =>
    JSON.stringify(sessions.map(({ id, name, archived }) => [id, name, archived]))
  return (
    before.projectId === after.projectId && before.sessions !== after.sessions && outline(before) !== outline(after)
  )
}
