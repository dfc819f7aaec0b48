/*
 * Holds what is shown around the open session and turns clicks, calls from the agent and tasks
 * handed over by other pages into changes of that state. The session itself belongs to the
 * workbench store, on which the helpers for moves, attachments, history and answers build; this
 * class makes them and starts them with itself. To open a file, link or app, it puts a request
 * into the state and then selects the tab. Changes of place, such as a cloud session or a manager,
 * go through `goTo`, which also keeps them for the account's next page.
 */
import type { WorkspaceView } from '../../../common/agent/index.ts'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { InspectedImage } from '../../../common/conversation/index.ts'
import { projectPathOf } from '../../../common/files/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { AnswerSelection } from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { askDesktop, askDesktopOrThrow, type Navigation, Store, takeHandedOverTask } from '../../base/index.ts'
import type { BrowserOpenRequest } from '../../browser/index.ts'
import type { AppOpenRequest, AppTabId } from '../../components/index.ts'
import type { FileOpenRequest } from '../../files/index.ts'
import {
  type CloudDraftsStore,
  type CloudSessionTarget,
  CloudSidebarOperationRunner,
  cloudDraftsOf,
  cloudTargetKey,
} from '../../remote/index.ts'
import { TimelineViewState } from '../../timeline/index.ts'
import { AttachmentIntake } from '../conversation/attachment-intake.ts'
import { HistoryPaging } from '../conversation/history-paging.ts'
import { TypedAnswers } from '../conversation/typed-answers.ts'
import { ProjectDialogsStore } from '../projects/project-dialogs-store.ts'
import { ProjectList } from '../projects/project-list.ts'
import { selectProject, selectProjectRoot } from '../workbench/selectors.ts'
import { WorkbenchStore } from '../workbench/workbench-store.ts'
import { type CloudPlace, cloudPlaceOf, findLatestTarget } from './cloud-place.ts'
import { followPlanJumps } from './plan-jumps.ts'
import { isConversationVisible, type WorkspaceLayout, type WorkspaceTab } from './workspace-layout.ts'
import { WorkspaceMoves } from './workspace-moves.ts'

interface SessionShare {
  sessionId: string
  /** Without it, the whole conversation. */
  answer?: AnswerSelection
}

interface WorkspaceState extends WorkspaceLayout {
  /**
   * The serial in a request makes a second click on the same file a new request, although the path
   * is equal.
   */
  fileRequest: FileOpenRequest | null
  linkRequest: BrowserOpenRequest | null
  appsRequest: AppOpenRequest | null
  activeApp: AppTabId
  /** Whose first open question or approval should come into view. */
  focusSessionId: string | null
  /** By session id. */
  agentPanelOpen: Record<string, boolean>
  /** The share dialog is open on it. */
  sharing?: SessionShare
}

interface WorkspaceDependencies {
  desktop: DesktopApi
  navigation: Navigation
  accountRevision: number
}

/** What the workspace page shows around the open session, and the ways by which something gets into view. */
export class WorkspaceStore extends Store<WorkspaceState> {
  /** `layoutChange` comes just before another tab is drawn. */
  readonly notices = new Emitter<{ layoutChange: []; projectCreated: [] }>()
  readonly accountRevision: number
  readonly workbench: WorkbenchStore
  readonly moves: WorkspaceMoves
  readonly attachments: AttachmentIntake
  readonly history: HistoryPaging
  readonly typedAnswers: TypedAnswers
  readonly viewState: TimelineViewState
  readonly projects: ProjectList
  readonly projectDialogs: ProjectDialogsStore
  readonly cloudOperations: CloudSidebarOperationRunner
  readonly cloudDrafts: CloudDraftsStore
  private readonly desktop: DesktopApi
  private readonly navigation: Navigation

  constructor({ desktop, navigation, accountRevision }: WorkspaceDependencies) {
    // The spread brings back the cloud session and the computer manager kept for this account,
    // while `manager` isn't kept and starts closed. The width holds until the layout reports a
    // measured one.
    super({
      tab: 'chat',
      showConversation: false,
      conversationFolded: false,
      availableWidth: 1000,
      manager: null,
      ...cloudPlaceOf(accountRevision),
      fileRequest: null,
      linkRequest: null,
      appsRequest: null,
      activeApp: 'navigation',
      focusSessionId: null,
      agentPanelOpen: {},
    })
    this.desktop = desktop
    this.navigation = navigation
    this.accountRevision = accountRevision
    this.workbench = new WorkbenchStore({
      desktop,
      beforeNavigation: navigation.confirmLeaveGuards,
      // `moves` is made after the workbench, so it is read through functions here. Taken directly,
      // it would still be undefined.
      navigationVersion: () => this.moves.version,
      firstMoves: () => this.moves.idle(),
    })
    this.moves = new WorkspaceMoves({ page: this, navigation })
    this.projects = new ProjectList(desktop, accountRevision)
    // `projects` has to exist by now, because `accept` is read at once. `cloudDrafts` may follow
    // below, as it is read only when a session has been created.
    this.cloudOperations = new CloudSidebarOperationRunner(accountRevision, {
      onCatalog: this.projects.computers.accept,
      // The early draft gets its place under the new session's key first, so that it is there when
      // the session is shown.
      onCreated: target => {
        this.cloudDrafts.placeEarlyDraft(cloudTargetKey(target))
        this.showSession(target)
      },
    })
    this.cloudDrafts = cloudDraftsOf(accountRevision)
    this.projectDialogs = new ProjectDialogsStore({
      workbench: this.workbench,
      prepareToLeave: () => this.moves.prepareToLeave(),
      // A created project is a local one, so the page leaves a cloud session and any open manager
      // before it tells the listeners.
      onCreated: () => {
        this.showSession(null)
        this.notices.emit('projectCreated')
      },
    })
    this.attachments = new AttachmentIntake(this.workbench)
    this.history = new HistoryPaging(this.workbench)
    this.typedAnswers = new TypedAnswers(this.workbench)
    this.viewState = new TimelineViewState(desktop, accountRevision)
  }

  /**
   * The arguments are functions to be called when the view ends. The bare arrow among them
   * therefore runs at the end, and places an early draft that is still waiting. Both the workbench
   * and the list of computers lead to `fallBackOnCloud`, since either may be the last to arrive.
   */
  protected override onStart(): void {
    this.endWithView(
      this.moves.start(),
      this.workbench.start(),
      this.workbench.subscribe(() => this.listProjects()),
      this.projects.start(),
      this.projects.computers.subscribe(() => this.fallBackOnCloud()),
      this.cloudOperations.start(),
      this.cloudOperations.subscribe(() => this.cloudOperations.state.error && this.cloudDrafts.placeEarlyDraft()),
      () => this.cloudDrafts.placeEarlyDraft(),
      this.projectDialogs.start(),
      followPlanJumps(this),
      this.attachments.start(),
      this.history.start(),
      this.typedAnswers.start(),
      this.viewState.start(),
      this.navigation.router.subscribe(() => void this.showHandedOverTask()),
    )
    // A task handed over before the start causes no further change in the router, so it is looked
    // for once here.
    void this.showHandedOverTask()
  }

  /** Also from the computer manager, which the agent may call the user away from. */
  selectTab(tab: WorkspaceTab): void {
    // This stands before the comparison of tabs: with the computer manager open over `chat`,
    // selecting `chat` must still close it.
    if (this.state.computerManager) this.goTo({ computerManager: null })
    if (tab === this.state.tab) return
    // Sent before the state changes, so that listeners still find the old tab.
    this.notices.emit('layoutChange')
    this.set({ tab })
  }

  setAvailableWidth(availableWidth: number): void {
    this.set({ availableWidth })
  }

  setConversationFolded(conversationFolded: boolean): void {
    this.set({ conversationFolded })
  }

  setShowConversation(showConversation: boolean): void {
    // Without this check, opening one file after another would announce a change of layout each
    // time.
    if (showConversation === this.state.showConversation) return
    if (this.state.tab === 'apps') this.notices.emit('layoutChange')
    this.set({ showConversation })
  }

  share(sharing: SessionShare | undefined): void {
    this.set({ sharing })
  }

  setActiveApp(activeApp: AppTabId): void {
    this.set({ activeApp })
  }

  /** Adds an app's result to the draft, where the user can see it. */
  continueInConversation(text: string): void {
    if (!isConversationVisible(this.state)) this.selectTab('chat')
    // An empty draft is filtered out, so that the text doesn't begin with a line break: '' and 'x'
    // give 'x', while 'a' and 'x' give two lines.
    this.workbench.edit([this.workbench.state.text, text].filter(Boolean).join('\n'))
  }

  showManager(projectKey: string | null): void {
    // Of the two managers at most one is open, so opening either closes the other. A null key
    // still opens this one, because the object around it is what counts.
    this.goTo({ manager: { projectKey }, computerManager: null })
  }

  /** Without an id, with the first computer. */
  showComputers(computerId?: string): void {
    this.goTo({ manager: null, computerManager: { computerId } })
  }

  /** Either of the two. */
  closeManager(): void {
    this.goTo({ manager: null, computerManager: null })
  }

  /** That cloud session, or with null the local one. */
  showSession(cloudTarget: CloudSessionTarget | null): void {
    this.goTo({ cloudTarget, manager: null, computerManager: null })
  }

  /** A manager that is open stays so. */
  setCloudTarget(cloudTarget: CloudSessionTarget | null): void {
    this.goTo({ cloudTarget })
  }

  /** Returns false for a file outside the project. */
  openFile(link: string): boolean {
    // Without a project there is no root, and any link counts as outside. With the root
    // `/projects/rna-seq`, the link `/projects/rna-seq/results/volcano.svg` gives
    // `results/volcano.svg`, and `/etc/hosts` gives undefined.
    const root = selectProjectRoot(this.workbench.state)
    const path = root === undefined ? undefined : projectPathOf(link, root)
    // What was wrong with the last link would stand above this one's file.
    this.workbench.setError(path === undefined ? '此文件不在当前项目目录内，请先切换到对应项目。' : '')
    if (path !== undefined) this.requestFile({ path })
    return path !== undefined
  }

  /** A file that the conversation names. */
  openMessageFile(link: string): void {
    if (this.openFile(link)) this.setShowConversation(true)
  }

  openAttachment(attachment: NonNullable<FileOpenRequest['attachment']>): void {
    // An attachment isn't looked up below the project's root, so it gets a path made from its id:
    // `a1` becomes `attachment:a1`.
    this.requestFile({ path: `attachment:${attachment.attachmentId}`, attachment })
    this.setShowConversation(true)
  }

  /** In the task's browser, or in the system's when it is `external` or no session is open. */
  async openLink(url: string, external: boolean): Promise<void> {
    const taskId = this.workbench.selectedSession
    if (!external && taskId) {
      // The link is tied to the session selected at the click, and is in the state before its tab
      // is selected.
      this.set({ linkRequest: { taskId, url, serial: newId() } })
      return this.selectTab('web')
    }
    const result = await askDesktop(() => this.desktop.openExternalLink(url), '链接暂时无法打开，请重试。')
    if (!result.ok) this.workbench.setError(result.message)
  }

  readonly forgetLink = (link: BrowserOpenRequest): void => {
    // Compared as an object, so that finishing with an old link can't remove a newer one, even for
    // the same address.
    if (this.state.linkRequest === link) this.set({ linkRequest: null })
  }

  /** A link that the conversation names. */
  openMessageLink(url: string, external: boolean): Promise<void> {
    if (!external) this.setShowConversation(true)
    return this.openLink(url, external)
  }

  /** As the agent names it. */
  get shownView(): WorkspaceView {
    // The sandbox is an app inside the `apps` tab, but has a name of its own for the agent. In an
    // archived project `apps` is reported instead; with no project selected it is still `sandbox`.
    const { tab, activeApp } = this.state
    const project = selectProject(this.workbench.state)
    return tab === 'apps' && activeApp === 'sandbox' && !(project && isProjectArchived(project)) ? 'sandbox' : tab
  }

  /** For the agent. Returns false for what the page can't show. */
  show(view: WorkspaceView, path?: string): boolean {
    // An open computer manager is no reason to refuse, since `selectTab` closes it further down. A
    // cloud session or a project's manager stays where it is.
    if (this.state.cloudTarget || this.state.manager) return false
    if (view === 'files' && path) return this.openFile(path)
    if (view === 'web') return false
    // Counts on from the last request, 1 for the first and 2 for the next, so that asking for the
    // same app again is noticed as new.
    const serial = (this.state.appsRequest?.serial ?? 0) + 1
    if (view === 'apps') this.set({ appsRequest: { appId: 'navigation', serial } })
    if (view === 'sandbox') this.set({ appsRequest: { appId: 'sandbox', section: 'apps', serial } })
    this.selectTab(view === 'sandbox' ? 'apps' : view)
    return true
  }

  async openAgent(threadId: string | null): Promise<void> {
    // The panel opens only after the agent was selected; otherwise the tab stays as it is too.
    if (await this.workbench.selectAgent(threadId)) this.setAgentPanel(true)
  }

  toggleAgentPanel(): void {
    const { tab, agentPanelOpen } = this.state
    // From another tab this always opens the panel, even if it is marked open, because it wasn't
    // in sight. Only in `chat` does an open panel close.
    this.setAgentPanel(tab !== 'chat' || !agentPanelOpen[this.workbench.selectedSession ?? ''])
  }

  /** Rejects with the words to show. */
  inspectImage(sessionId: string, itemId: string, agentThreadId?: string): Promise<InspectedImage> {
    return askDesktopOrThrow(() => this.desktop.inspectImage({ sessionId, itemId, agentThreadId }))
  }

  dropFocusRequest(): void {
    this.set({ focusSessionId: null })
  }

  /** It goes past the workbench, so that looking at a session never makes the composer busy. */
  async markSeen(id: string, completionId: string): Promise<void> {
    // A failure isn't reported here, and the view is read again either way, so the page shows what
    // the desktop holds.
    await askDesktop(() => this.desktop.workbench({ kind: 'sessionSeen', id, completionId }))
    await this.workbench.refresh()
  }

  private listProjects(): void {
    const { view } = this.workbench.state
    // Until a first view has arrived, the list remembered from before stays.
    if (view) this.projects.show(view.projects)
    this.fallBackOnCloud()
  }

  /** Somebody who has only cloud projects begins where they last worked. */
  private fallBackOnCloud(): void {
    // Undefined means that no place was chosen yet, whereas null is a choice of the local session
    // and must not be overruled. The second test also stops while there is no view, as undefined
    // isn't 0: only a view with an empty list of projects goes on.
    if (this.state.cloudTarget !== undefined || this.workbench.state.view?.projects.length !== 0) return
    const target = findLatestTarget(this.projects.computers.state.workspaces)
    if (target) this.setCloudTarget(target)
  }

  private goTo(place: Partial<CloudPlace & Pick<WorkspaceState, 'manager'>>): void {
    // Work that finishes late must not write its place over the one that the account's next page
    // has kept.
    if (this.ended) return
    this.set(place)
    // Read back from the state, because `place` may name just one of the two. They are written
    // into the account's own record, from which the constructor of the next store starts.
    const { cloudTarget, computerManager } = this.state
    Object.assign(cloudPlaceOf(this.accountRevision), { cloudTarget, computerManager })
  }

  private requestFile(request: Omit<FileOpenRequest, 'serial'>): void {
    this.set({ fileRequest: { ...request, serial: Date.now() } })
    this.selectTab('files')
  }

  private setAgentPanel(open: boolean): void {
    const sessionId = this.workbench.selectedSession
    // The flags of the other sessions are copied along. With no session open there is nothing to
    // keep the flag under, but the conversation is shown all the same.
    if (sessionId) this.set({ agentPanelOpen: { ...this.state.agentPanelOpen, [sessionId]: open } })
    this.selectTab('chat')
  }

  /** The desktop has selected that session already. */
  private async showHandedOverTask(): Promise<void> {
    // Taking the task also removes it, so the router's next change doesn't bring it up again.
    const task = takeHandedOverTask()
    if (!task) return
    const showsChat = task.view === 'chat'
    // The old request for focus goes at once, since the new one has to wait for the view to be
    // read.
    this.set({ focusSessionId: null })
    this.showSession(null)
    if (!showsChat) this.setShowConversation(true)
    this.selectTab(showsChat ? 'chat' : 'web')
    const result = await this.workbench.refresh()
    // The focus is set only if the fresh view has the task's session open. After a failed read, or
    // when the desktop shows another session, it stays null, so that no focus is asked for in the
    // wrong conversation.
    if (showsChat && result?.ok && result.value.sessionId === task.taskId) this.set({ focusSessionId: task.taskId })
  }
}
