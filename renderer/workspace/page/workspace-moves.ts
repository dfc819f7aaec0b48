import { DesktopError } from '../../../common/errors/index.ts'
import { projectKeyOf } from '../../../common/projects/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { endAll, type Navigation, registerTaskNavigationPreparer, type WorkspaceRequest } from '../../base/index.ts'
import {
  type CloudDraftsStore,
  type CloudSessionTarget,
  type CloudSidebarOperationRunner,
  cloudTabsOf,
  cloudTargetKey,
} from '../../remote/index.ts'
import type { ProjectList } from '../projects/project-list.ts'
import type { ViewRequest } from '../workbench/request-classes.ts'
import type { WorkbenchStore } from '../workbench/workbench-store.ts'
import type { WorkspaceLayout, WorkspaceTab } from './workspace-layout.ts'

interface WorkspaceMovesDependencies {
  navigation: Navigation
  page: {
    readonly accountRevision: number
    readonly workbench: WorkbenchStore
    readonly projectDialogs: { startNew(): Promise<void> }
    readonly projects: ProjectList
    readonly cloudOperations: CloudSidebarOperationRunner
    readonly cloudDrafts: CloudDraftsStore
    readonly state: WorkspaceLayout
    selectTab(tab: WorkspaceTab): void
    showManager(projectKey: string | null): void
    showComputers(computerId?: string): void
    showSession(cloudTarget: CloudSessionTarget | null): void
    setCloudTarget(cloudTarget: null): void
    closeManager(): void
  }
}

/** What to open in a project. With nothing, the project itself. */
type OpenOptions = Pick<WorkspaceRequest, 'session' | 'newTopic' | 'files'> & {
  /** Of a cloud project. */
  computerId?: string
}

/** The page's ways from one project or session to another. They run in turn, and a newer one cancels the older. */
export class WorkspaceMoves {
  version = 0
  private readonly queue = new SerialQueue()
  private handledRequestId?: string
  /** The key of the project in which the newest move opens a new session. */
  private newSessionIn?: string

  constructor(private readonly dependencies: WorkspaceMovesDependencies) {}

  private get workbench(): WorkbenchStore {
    return this.dependencies.page.workbench
  }

  start(): Unsubscribe {
    const { router, registerSwitchGuard } = this.dependencies.navigation
    const followRoute = () => this.handle(router.state.location.state?.workspaceRequest)
    followRoute()
    return endAll(
      router.subscribe(followRoute),
      // A request waits for the project that it names.
      this.workbench.subscribe(followRoute),
      this.dependencies.page.projects.subscribe(followRoute),
      registerSwitchGuard(() => this.maySwitchPage()),
      registerTaskNavigationPreparer(taskId => this.prepareForTask(taskId)),
    )
  }

  /** Resolves once the moves that were asked for so far have ended. */
  idle(): Promise<void> {
    return this.queue.idle()
  }

  /** Asks the leave guards and saves the draft. Returns whether what is shown may go. */
  async prepareToLeave(): Promise<boolean> {
    return (await this.dependencies.navigation.confirmLeaveGuards()) && this.saveDraft({ force: true })
  }

  async open(projectId: string, options: OpenOptions = {}): Promise<void> {
    const { state, cloudOperations } = this.dependencies.page
    const { tab } = state
    const newSessionIn = options.newTopic ? projectKeyOf(projectId, options.computerId) : undefined
    // A second click means the same new session, for which the user may have begun to write.
    if (newSessionIn && (newSessionIn === this.newSessionIn || cloudOperations.isCreatingIn(newSessionIn))) {
      if (this.workbench.state.opening) this.workbench.notices.emit('composerWanted')
      return
    }
    await this.move(async isNewest => {
      const open = () =>
        this.openFrom(tab, projectId, options, isNewest).finally(() => {
          if (isNewest()) this.newSessionIn = undefined
        })
      await (options.newTopic && !options.computerId ? this.workbench.typeAhead(open) : open())
    }, newSessionIn)
  }

  /** Returns whether it is shown. */
  openComputers(computerId?: string): Promise<boolean> {
    const { page } = this.dependencies
    return this.jump(() => {
      page.showComputers(computerId)
      page.projects.computers.refresh()
    })
  }

  /** Returns whether it is shown. */
  openCloudTarget(target: CloudSessionTarget): Promise<boolean> {
    return this.jump(() => this.showInCloud(target))
  }

  /** Null opens the list. */
  private async openProjectManager(projectKey: string | null): Promise<void> {
    const { page } = this.dependencies
    if (page.state.manager?.projectKey === projectKey) return
    await this.move(async isNewest => {
      if ((page.state.manager || (await this.prepareToLeave())) && isNewest()) page.showManager(projectKey)
    })
  }

  /** Returns whether it is open. `tab` is the one from which it was asked for. */
  private async openFrom(tab: WorkspaceTab, projectId: string, options: OpenOptions, isNewest: () => boolean) {
    const { page } = this.dependencies
    if (!(await this.prepareToLeave()) || !isNewest()) return false
    page.closeManager()
    if (options.computerId) {
      await this.openInCloud({ computerId: options.computerId, projectId }, options)
      return true
    }
    // A message that was being sent has left by now, unlike a large attachment.
    if (this.workbench.state.busy) return this.refuseWhileBusy()
    const request = selectionOf(projectId, options, page.accountRevision)
    const isOpen = await this.workbench.execute(request, { adoptDraft: true })
    if (!isOpen || !isNewest()) return false
    page.setCloudTarget(null)
    // Opening may take seconds, and a tab that the user has chosen meanwhile stays.
    if (page.state.tab === tab) page.selectTab(options.files ? 'files' : 'chat')
    return true
  }

  private async openInCloud(project: CloudSessionTarget, { newTopic, session, files }: OpenOptions): Promise<void> {
    const { cloudOperations, cloudDrafts, state } = this.dependencies.page
    if (newTopic) {
      // The composer of a local session can't take words for a cloud session, so the project itself shows until then.
      if (!state.cloudTarget) this.showInCloud(project)
      cloudDrafts.typeAhead(cloudTargetKey(state.cloudTarget ?? project))
      if (!(await cloudOperations.run(project, 'session.create'))) cloudDrafts.placeEarlyDraft()
    } else this.showInCloud({ ...project, sessionId: session?.id }, files)
  }

  private showInCloud(target: CloudSessionTarget, files = false): void {
    const { page } = this.dependencies
    // What failed in the session that is left would stand beside this one.
    this.workbench.setError('')
    cloudTabsOf(page.accountRevision).update(cloudTargetKey(target), { tab: files ? 'files' : 'messages' })
    page.showSession(target)
  }

  /** A move that asks nothing of the desktop, and so needn't wait for the others. */
  private async jump(show: () => void): Promise<boolean> {
    const isNewest = this.begin()
    const mayLeave =
      (await this.dependencies.navigation.confirmLeaveGuards()) && (await this.saveDraft({ force: false }))
    if (!mayLeave || !isNewest()) return false
    show()
    return true
  }

  private begin(newSessionIn?: string): () => boolean {
    this.dependencies.navigation.advanceNavigationCounter()
    this.dependencies.page.cloudOperations.cancelNavigation()
    this.dependencies.page.cloudDrafts.placeEarlyDraft()
    this.newSessionIn = newSessionIn
    const version = ++this.version
    return () => version === this.version && !this.workbench.ended
  }

  private move(steps: (isNewest: () => boolean) => Promise<void>, newSessionIn?: string): Promise<void> {
    const isNewest = this.begin(newSessionIn)
    return this.queue.run(() => (isNewest() ? steps(isNewest) : undefined))
  }

  private handle(request: WorkspaceRequest | undefined): void {
    if (!request || request.id === this.handledRequestId) return
    const { projectKey = null, session, newTopic, files } = request
    const project = this.dependencies.page.projects.state.entries.find(({ key }) => key === projectKey)
    if (projectKey !== null && !project) return
    this.handledRequestId = request.id
    const computerId = project?.cloud?.computer.id
    if (request.computers) void this.openComputers()
    else if (request.create) void this.dependencies.page.projectDialogs.startNew()
    else if (project && (newTopic || files)) void this.open(project.id, { newTopic, files, computerId })
    else if (project && session) void this.open(project.id, { session, computerId })
    else void this.openProjectManager(projectKey)
  }

  private maySwitchPage(): boolean | Promise<boolean> {
    const { busy, opening } = this.workbench.state
    if (!busy && !opening) return this.saveDraft({ force: false })
    return this.refuseWhileBusy()
  }

  private refuseWhileBusy(): false {
    this.workbench.setError('操作正在进行，请完成后再切换页面。')
    return false
  }

  private async prepareForTask(taskId: string): Promise<void> {
    const staysOpen = taskId === this.workbench.selectedSession
    if (!staysOpen && !(await this.dependencies.navigation.confirmLeaveGuards())) {
      throw new DesktopError('NAVIGATION_CANCELLED', 'NAVIGATION_CANCELLED')
    }
    await this.workbench.flush({ force: true })
  }

  private async saveDraft(options: { force: boolean }): Promise<boolean> {
    const { state, cloudDrafts } = this.dependencies.page
    try {
      await (state.cloudTarget ? cloudDrafts.flush() : this.workbench.flush(options))
      return true
    } catch (error) {
      this.workbench.setError(failureText(error, '草稿尚未保存，请重试。'))
      return false
    }
  }
}

function selectionOf(projectId: string, { session, newTopic }: OpenOptions, revision: number): ViewRequest {
  if (newTopic) return { kind: 'sessionNew', projectId, revision }
  if (session) return { kind: 'sessionOpen', id: session.id, projectId, archived: session.archived, revision }
  return { kind: 'projectSelect', id: projectId }
}
