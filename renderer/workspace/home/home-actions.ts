/*
 * Carries out the home page's actions: submitting a first message, checking on a submission,
 * opening a session and choosing a project folder. Each of these runs through `exclusive`, which
 * keeps `busy` and `error` in the draft. `send` fixes the draft as a submission with its own key,
 * stores it, hands it to the desktop and applies the returned record, which opens the session and
 * leaves for the workspace. The desktop's answers may come after the page has gone, so opening and
 * leaving check again whether it is still shown.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { HomeSubmission, HomeSubmissionRecord } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { type Navigation, valueOrThrow } from '../../base/index.ts'
import { leaveCloudPlace } from '../page/cloud-place.ts'
import { readAttachment } from '../workbench/read-attachment.ts'
import { emptyDraft, type HomeState, hasMessage, modelChoiceOf, projectLostText } from './home-state.ts'

export interface HomeDependencies {
  desktop: DesktopApi
  navigation: Pick<Navigation, 'navigate' | 'confirmLeaveGuards'>
  /** The account's. */
  revision: number
}

interface Draft {
  read(): HomeState
  set(changes: Partial<HomeState>): void
  signal: AbortSignal
}

/**
 * What the home page asks of the desktop, one thing at a time. A submission has a key under which the desktop records
 * it before acting, so repeating it or asking about it never starts a second session.
 */
export class HomeActions {
  constructor(
    private readonly dependencies: HomeDependencies,
    private readonly draft: Draft,
  ) {}

  async send(): Promise<void> {
    const { desktop, navigation } = this.dependencies
    const state = this.draft.read()
    if (!state.signedIn) return void navigation.navigate('/login')
    // A stored submission may be sent again even if the draft has no message now. Once there is a
    // receipt, nothing more is sent.
    if (state.busy || !state.loaded || state.receipt || !(state.submission || hasMessage(state))) return
    if (state.isProjectLost) return this.draft.set({ error: projectLostText })
    await this.exclusive('提交回执未收到，请先核对本次提交。', async () => {
      // An earlier submission is reused with its key, so a retry after a lost answer is recognised
      // as the same one. The leave guards come first; if they refuse, no folder is asked for and
      // no file is read.
      const submission = (await navigation.confirmLeaveGuards()) && (state.submission ?? (await this.makeSubmission()))
      if (!submission || this.draft.signal.aborted) return
      // Stored before the request goes out. If the answer is lost, the key is still there for
      // `reconcile` or another `send`.
      this.draft.set({ submission })
      const result = await desktop.workbench({ kind: 'homeSubmit', ...submission })
      // Refused before anything was stored, it can be changed, as for another project, and is another submission then.
      if (!result.ok && !(await this.findRecord(submission.key))) this.draft.set({ submission: null })
      // A refusal is thrown here and becomes the error shown by `exclusive`. If looking up the
      // record fails as well, the submission is kept, since it isn't known whether it was stored.
      await this.applyHomeSubmission(valueOrThrow(result).homeSubmission)
    })
  }

  async reconcile(): Promise<void> {
    const key = this.draft.read().submission?.key
    if (!key) return
    // Finding no record leaves the submission in place, so the next `send` repeats it under the
    // same key.
    await this.exclusive('暂时无法核对，请稍后重试。', async () => this.applyHomeSubmission(await this.findRecord(key)))
  }

  open(id: string): Promise<void> {
    return this.exclusive('会话暂时无法打开。', async () => {
      if (!(await this.dependencies.navigation.confirmLeaveGuards())) return
      await this.openIfShown(id)
      await this.leaveIfShown()
    })
  }

  async newProject(): Promise<void> {
    // A submission already holds its path, and a folder chosen now wouldn't change what is sent
    // again.
    if (this.draft.read().submission) return
    await this.exclusive('无法选择目录。', async () => {
      const newProjectPath = await this.chooseFolder()
      if (newProjectPath) this.draft.set({ newProjectPath, projectId: null, isProjectLost: false })
    })
  }

  dropDraft(): void {
    this.draft.set(emptyDraft)
  }

  private async exclusive(unanswered: string, work: () => Promise<void>): Promise<void> {
    // A second call during the first does nothing and isn't queued. `busy` is reset in `finally`,
    // also after a failure.
    if (this.draft.read().busy) return
    this.draft.set({ busy: true, error: '' })
    try {
      await work()
    } catch (error) {
      // A `DesktopError` brings its own message; any other failure gets the caller's text.
      this.draft.set({ error: error instanceof DesktopError ? error.message : unanswered })
    } finally {
      this.draft.set({ busy: false })
    }
  }

  /** Returns nothing when the user chooses no folder. */
  private async makeSubmission(): Promise<HomeSubmission | undefined> {
    const state = this.draft.read()
    const { projectId, text, permission, permissionConfirmed } = state
    // A new folder goes before the chosen project, and with neither the user is asked. `undefined`
    // means that the project decides, while `null` means that the user cancelled, so the two
    // mustn't be merged.
    const path = state.newProjectPath ?? (projectId ? undefined : await this.chooseFolder())
    if (path === null) return undefined
    const files = await Promise.all(state.attachments.map(readAttachment))
    const { revision } = this.dependencies
    return {
      key: newId(),
      revision,
      projectId,
      path,
      text,
      files,
      permission,
      permissionConfirmed,
      ...modelChoiceOf(state),
    }
  }

  private async findRecord(key: string): Promise<HomeSubmissionRecord | undefined> {
    const { desktop, revision } = this.dependencies
    return valueOrThrow(await desktop.workbench({ kind: 'homeReceipt', key, revision })).homeSubmission
  }

  private async applyHomeSubmission(receipt: HomeSubmissionRecord | undefined): Promise<void> {
    if (!receipt) return this.draft.set({ error: '未找到提交记录，可以重试本次提交。' })
    this.draft.set({ receipt })
    // A record that isn't accepted stays as the receipt with a message, and the draft keeps its
    // text.
    if (receipt.status !== 'accepted') {
      return this.draft.set({ error: receipt.message || '提交结果需要核对，请前往对应会话处理。' })
    }
    await this.openIfShown(receipt.sessionId)
    // The draft is emptied only after opening has succeeded. The project of the new session stays
    // selected for the next message.
    this.draft.set({ ...emptyDraft, newProjectPath: null, projectId: receipt.projectId })
    await this.leaveIfShown()
  }

  private async chooseFolder(): Promise<string | null> {
    const chosen = await this.dependencies.desktop.chooseProjectDirectory()
    // The input was locked meanwhile, and so has lost the focus.
    this.draft.set({ focusRequests: this.draft.read().focusRequests + 1 })
    return valueOrThrow(chosen)
  }

  /**
   * Checked anew at each use, because the page may be left while an answer is awaited.
   */
  private get isShown(): boolean {
    return this.draft.read().active && !this.draft.signal.aborted
  }

  private async openIfShown(id: string): Promise<void> {
    const { desktop, revision } = this.dependencies
    if (this.isShown) valueOrThrow(await desktop.workbench({ kind: 'homeOpen', id, revision }))
  }

  private async leaveIfShown(): Promise<void> {
    if (!this.isShown) return
    // Comes before the navigation, so that the cloud place has been left when the workspace
    // appears.
    leaveCloudPlace(this.dependencies.revision)
    await this.dependencies.navigation.navigate('/workspace')
  }
}
