/*
 * Holds the state behind the table of projects and carries out what is done with its rows. Local
 * and cloud projects share one entry type but take different routes: local changes go to the
 * workbench, cloud ones to the organization or the cloud operations. Statistics are read when the
 * store starts, on refresh and shortly after workbench changes. The rows themselves aren't kept
 * here: callers pass the entries in, and `shownProjects` derives the visible ones from them and
 * the state.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { HomeProjectSummary } from '../../../common/workbench/index.ts'
import { askDesktop, type CancelTimer, LatestRun, Store } from '../../base/index.ts'
import type { CloudSidebarOperationRunner } from '../../remote/index.ts'
import { cloudSummaryOf, cloudTargetOf, isManageable } from '../projects/cloud-projects.ts'
import { matchesProject, queryOf, type SidebarProjectEntry } from '../projects/project-entries.ts'
import type { ProjectList } from '../projects/project-list.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'

interface ProjectFilter {
  text: string
  archived: boolean
  /** `all`, `local`, or a cloud computer's id. */
  location: string
  /**
   * `manual` keeps the order in which the entries are passed in, `activity` puts the latest first.
   */
  order: 'manual' | 'activity'
}

interface ManagerListState {
  filter: ProjectFilter
  /** By project id. */
  summaries: Record<string, HomeProjectSummary>
  summariesError: string
  /** The keys of the ticked projects, whether the filter shows them or not. */
  ticked: string[]
  batchRunning: boolean
  batchMessage: string
}

interface ManagerListDependencies {
  desktop: DesktopApi
  projects: ProjectList
  workbench: Pick<WorkbenchStore, 'execute' | 'setError'>
  cloudOperations: Pick<CloudSidebarOperationRunner, 'run' | 'retry'>
}

const rereadDelayMs = 1000

/**
 * A cloud project's statistics are derived from its own cloud data. A local one is looked up by
 * id, and has none until a read has brought them.
 */
export function summaryOf({ id, cloud }: SidebarProjectEntry, summaries: ManagerListState['summaries']) {
  return cloud ? cloudSummaryOf(cloud, id) : summaries[id]
}

/**
 * A cloud project on computer `c1` passes for the locations `all` and `c1`, a local one for `all`
 * and `local`. Archived projects are shown apart from the others, never mixed with them.
 */
export function shownProjects(entries: SidebarProjectEntry[], { filter, summaries }: ManagerListState) {
  const query = queryOf(filter.text)
  const shown = entries.filter(
    project =>
      project.archived === filter.archived &&
      ['all', project.cloud?.computer.id ?? 'local'].includes(filter.location) &&
      matchesProject(project, query),
  )
  // Projects without a known activity count as 0 and go last. Sorting in place is harmless,
  // because `filter` has made a new array.
  const activityOf = (project: SidebarProjectEntry) => summaryOf(project, summaries)?.lastActivityAt ?? 0
  return filter.order === 'activity' ? shown.sort((a, b) => activityOf(b) - activityOf(a)) : shown
}

/** The table of all projects: its filter, its statistics and what is done with its rows. */
export class ManagerListStore extends Store<ManagerListState> {
  private readonly reads = new LatestRun(this.signal)
  private cancelReread?: CancelTimer

  constructor(private readonly dependencies: ManagerListDependencies) {
    super({
      filter: { text: '', archived: false, location: 'all', order: 'manual' },
      summaries: {},
      summariesError: '',
      ticked: [],
      batchRunning: false,
      batchMessage: '',
    })
  }

  protected override onStart(): void {
    const rereadSoon = () => {
      // Restarts the delay, so that a burst of changes leads to one read, a second after the last
      // of them.
      this.cancelReread?.()
      this.cancelReread = this.timers.after(rereadDelayMs, () => void this.readSummaries())
    }
    const { desktop, projects } = this.dependencies
    this.endWithView(
      desktop.onWorkbench(rereadSoon),
      projects.computers.subscribe(() => this.leaveLostLocation()),
    )
    void this.readSummaries()
  }

  async refresh(): Promise<void> {
    // The table stands over the session's own notice, so this is the only way to be rid of a failure.
    this.dependencies.workbench.setError('')
    this.set({ batchMessage: '' })
    this.dependencies.projects.computers.refresh()
    this.dependencies.cloudOperations.retry()
    await Promise.all([this.dependencies.projects.organization.refresh(), this.readSummaries()])
  }

  setFilter(change: Partial<ProjectFilter>): void {
    // Switching between current and archived projects drops the ticks, since a batch toggles each
    // project and would otherwise do the opposite to those ticked before. The comparison with
    // undefined matters, as `false` is a switch too. Other filters keep the ticks.
    this.set({ filter: { ...this.state.filter, ...change }, ...(change.archived !== undefined && { ticked: [] }) })
  }

  tick({ key }: SidebarProjectEntry, isTicked: boolean): void {
    // Taking the key out first keeps it from being listed twice when it is ticked again.
    const others = this.state.ticked.filter(other => other !== key)
    this.set({ ticked: isTicked ? [...others, key] : others })
  }

  /**
   * The organization knows a cloud project by its key, the workbench a local one by its id.
   */
  togglePin({ id, key, pinned, cloud }: SidebarProjectEntry): Promise<boolean> {
    if (cloud) return this.dependencies.projects.organization.change({ kind: 'project.pin', key, pinned: !pinned })
    return this.dependencies.workbench.execute({ kind: 'projectUpdate', id, pinned: !pinned })
  }

  /**
   * Resolves to whether it succeeded. The direction comes from the entry that is passed, not from
   * a fresh read. For a cloud project the entry's revision goes along as the expected one, and a
   * project that isn't manageable yields false without a request.
   */
  async toggleArchived(project: SidebarProjectEntry): Promise<boolean> {
    const { workbench, cloudOperations } = this.dependencies
    const { id, archived, revision: expectedRevision } = project
    const target = cloudTargetOf(project)
    if (!target) return workbench.execute({ kind: 'projectUpdate', id, archived: !archived })
    const kind = archived ? 'project.restore' : 'project.archive'
    return isManageable(project) && cloudOperations.run(target, kind, { expectedRevision })
  }

  /** Archives or restores them in turn. Those that fail stay ticked. */
  async runBatch(projects: SidebarProjectEntry[]): Promise<void> {
    // A second batch is ignored while one is running.
    if (this.state.batchRunning) return
    this.set({ batchRunning: true, batchMessage: '' })
    const unfinished: string[] = []
    for (const project of projects) {
      // Waits for each project before the next. Once the store has ended, no more requests are
      // made and the rest count as unfinished.
      if (this.ended || !(await this.toggleArchived(project))) unfinished.push(project.key)
    }
    const batchMessage = unfinished.length ? `${unfinished.length} 个项目未完成，请核对状态后重试。` : '操作已完成。'
    this.set({ batchRunning: false, batchMessage, ticked: unfinished })
  }

  /** The list of locations would show its first entry, which then couldn't be chosen. */
  private leaveLostLocation(): void {
    const { location } = this.state.filter
    const ids = this.dependencies.projects.computers.state.computers.map(({ id }) => id)
    // No `archived` is passed, so the ticks survive this change of filter.
    if (!['all', 'local', ...ids].includes(location)) this.setFilter({ location: 'all' })
  }

  private async readSummaries(): Promise<void> {
    const { desktop, projects } = this.dependencies
    const read = () => desktop.workbench({ kind: 'homeProjectSummaries', revision: projects.revision })
    await this.reads.run(
      () => askDesktop(read, '项目统计暂不可用'),
      result => {
        // A failure leaves the earlier summaries in place and only adds its message, so the table
        // keeps its numbers.
        if (result.ok) this.set({ summaries: result.value.homeProjectSummaries ?? {}, summariesError: '' })
        else this.set({ summariesError: result.message })
      },
    )
  }
}
