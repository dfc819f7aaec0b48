import { maxMessageLength } from '../../../common/conversation/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { ExecutionPermission } from '../../../common/settings/index.ts'
import { appendCloudPathReference } from '../../../common/workbench/index.ts'
import {
  askDesktop,
  clearFileDraftNavigation,
  keepUnchanged,
  LatestRun,
  onWindowEvent,
  perRevision,
  readFileDraftNavigation,
  Store,
} from '../../base/index.ts'
import { knownProjectsOf } from '../projects/project-list.ts'
import { HomeActions, type HomeDependencies } from './home-actions.ts'
import {
  afterSnapshot,
  emptyDraft,
  fitsAttachmentLimits,
  type HomeState,
  initialHomeState,
  isLocked,
} from './home-state.ts'

const permissionQuestions = {
  full: '完全访问允许智能体读写本机文件和执行命令，不再请求本机操作批准。系统和远端权限约束保持不变。是否启用？',
  full_control: '完全控制允许本机完全访问，并免除网页操作的逐次确认。登录验证、HITL 和沙盒授权保持不变。是否启用？',
}

/** Outlasts the page while the sign-in, which a send without the network leads to, takes the whole window. */
const writtenOf = perRevision((): Pick<HomeState, 'text' | 'attachments'> => ({ text: '', attachments: [] }))

/** The task that is being written on the home page. It lasts while other pages are shown, and ends with the account. */
export class HomeStore extends Store<HomeState> {
  readonly actions: HomeActions
  private readonly reads = new LatestRun(this.signal)
  /** Had no room for a reference. That is said once, or else the notice would come back whenever it is closed. */
  private fullText?: string
  /** The browser can't undo what a click has put in the place of the written text. */
  private filled?: { text: string; over: string }
  /** Why the last read failed. */
  private readFailure?: string

  constructor(private readonly dependencies: HomeDependencies) {
    super({ ...initialHomeState, ...writtenOf(dependencies.revision) })
    this.actions = new HomeActions(dependencies, {
      read: () => this.state,
      set: changes => this.set(changes),
      signal: this.signal,
    })
  }

  protected override onStart(): void {
    const { desktop, revision } = this.dependencies
    const known = knownProjectsOf(revision)
    this.endWithView(
      known.subscribe(() => this.followEdits(known.state.projects)),
      desktop.onAppSettings(result => {
        if (result?.accountRevision === revision) void this.reload()
      }),
      onWindowEvent('vrd:file-draft-navigation', () => this.takeCloudReference()),
      this.subscribe(() => this.takeCloudReference()),
      () => this.keepWritten(),
    )
  }

  /** An account whose restore had to wait for the network keeps its revision, and the task that was written meanwhile. */
  setSignedIn(signedIn: boolean): void {
    this.set({ signedIn })
    void this.reload()
  }

  setActive(active: boolean): void {
    this.fullText = undefined
    this.set({ active })
    if (active) void this.reload()
    else this.reads.abort()
  }

  setText(text: string): void {
    if (!isLocked(this.state)) this.set({ text })
  }

  /** With an example or a template. */
  fill(text: string): void {
    if (isLocked(this.state)) return
    const written = this.state.text
    this.filled = { text, over: this.filled?.text === written ? this.filled.over : written }
    this.set({ text, focusRequests: this.state.focusRequests + 1 })
  }

  /** Gives back what the user had written before the last examples, unless the text has changed since. */
  undoFill(): boolean {
    const { filled } = this
    if (!filled || filled.text !== this.state.text || isLocked(this.state)) return false
    this.filled = undefined
    this.setText(filled.over)
    return true
  }

  setError(error: string): void {
    this.set({ error })
  }

  addFiles(files: File[]): void {
    if (isLocked(this.state)) return
    const attachments = [...this.state.attachments, ...files]
    this.set(
      fitsAttachmentLimits(attachments) ? { attachments } : { error: '最多 8 个附件，单个 20 MiB，总计 40 MiB。' },
    )
  }

  removeFile(index: number): void {
    if (!isLocked(this.state)) this.set({ attachments: this.state.attachments.toSpliced(index, 1) })
  }

  choose(choice: HomeState['chosen']): void {
    if (!isLocked(this.state)) this.set({ chosen: { ...this.state.chosen, ...choice } })
  }

  chooseProject(projectId: string): void {
    if (isLocked(this.state) || !this.state.projects.some(({ id }) => id === projectId)) return
    this.set({ projectId, newProjectPath: null, isProjectChosen: true, isProjectLost: false, error: '' })
  }

  choosePermission(permission: ExecutionPermission): void {
    if (isLocked(this.state)) return
    const needsConsent = permission !== 'workspace' && permission !== this.state.permission
    if (needsConsent && !window.confirm(permissionQuestions[permission])) return
    this.set({ permission, permissionConfirmed: permission !== 'workspace' })
  }

  retry(): Promise<void> {
    this.set({ error: '' })
    return this.reload()
  }

  /** Gives up the submission that is held. */
  clear(): Promise<void> {
    this.actions.dropDraft()
    return this.reload()
  }

  /** The sidebar beside this page can rename a project. */
  private followEdits(known: ProjectRecord[] = []): void {
    const { projects } = this.state
    const latest = projects.map(project => known.find(({ id }) => id === project.id) ?? project)
    this.set({ projects: keepUnchanged(projects, latest) })
  }

  private async reload(): Promise<void> {
    const { desktop } = this.dependencies
    if (!this.state.signedIn || !this.state.active) return
    await this.reads.run(
      () => askDesktop(() => desktop.workbench({ kind: 'homeSnapshot' }), '项目暂时无法读取，请重试。'),
      result => {
        if (result.ok && this.state.error === this.readFailure) this.set({ error: '' })
        this.readFailure = result.ok ? undefined : result.message
        this.set(result.ok ? afterSnapshot(this.state, result.value) : { loaded: false, error: result.message })
      },
    )
  }

  /** Not what has been submitted: it would be sent a second time. */
  private keepWritten(): void {
    const { text, attachments } = isLocked(this.state) ? emptyDraft : this.state
    Object.assign(writtenOf(this.dependencies.revision), { text, attachments })
  }

  /** A reference that can't be taken now stays where it is, and is tried again at the next change. */
  private takeCloudReference(): void {
    const { state } = this
    const record =
      state.active && state.loaded && !isLocked(state) && readFileDraftNavigation(this.dependencies.revision, null)
    if (!record) return
    const text = appendCloudPathReference(state.text, record.reference)
    if (text.length > maxMessageLength) {
      if (state.text === this.fullText) return
      this.fullText = state.text
      this.setError('加入文件引用后输入过长，请缩短草稿后重试。')
      return
    }
    clearFileDraftNavigation(record)
    this.fill(text)
  }
}
