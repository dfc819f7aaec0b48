/*
 * Carries out what the menus and dialogs ask for and keeps the state that they are drawn from:
 * running copies, the last failure and the open dialog. Copying and archiving start at once and
 * report trouble in `failure`, while renaming and deleting first open a dialog and report inside
 * it. After each wait the state may have moved on, so results are merged into the current state or
 * checked against what was read before. A finished copy is opened by navigating to the workspace
 * with a request in the navigation state.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import { localProjectKey } from '../../../common/projects/index.ts'
import type { ForkOperation, SessionRow } from '../../../common/workbench/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { askDesktop } from '../ask-desktop.ts'
import type { Navigation } from '../navigation/navigation.ts'
import { Store } from '../store/index.ts'
import type { SessionShortcutsStore } from './session-shortcuts-store.ts'

export interface SessionOperationTarget {
  projectId: string
  session: SessionRow
}

export interface SessionEdit {
  kind: 'rename' | 'delete'
  target: SessionOperationTarget
  busy: boolean
  error: string
}

interface OperationsState {
  /** The ids of the sessions that are being copied. */
  pending: readonly string[]
  /** `id` tells a failure from an earlier one with the same text. */
  failure: { id: string; text: string; retry?: () => Promise<void> } | null
  /**
   * One dialog at most: a further `rename` or `remove` replaces it.
   */
  dialog: SessionEdit | null
}

interface SessionOperationsDependencies {
  desktop: DesktopApi
  navigation: Navigation
  /** A deleted session leaves the collapsed rail. */
  shortcuts: Pick<SessionShortcutsStore, 'removePin'>
  revision: number
}

export const copyExplanation = '保留聊天上下文，继续使用同一项目文件夹。'

const unanswered = '操作未完成，请重试。'

/** Copies, renames, archives and deletes local sessions, for every list that shows them. */
export class SessionOperations extends Store<OperationsState> {
  constructor(private readonly dependencies: SessionOperationsDependencies) {
    super({ pending: [], failure: null, dialog: null })
  }

  /**
   * Needs no full row, because of a finished copy just the id is known here.
   */
  open(projectId: string, session: Pick<SessionRow, 'id' | 'archived'>): void {
    const workspaceRequest = { id: newId(), projectKey: localProjectKey(projectId), session }
    void this.dependencies.navigation.navigate('/workspace', { state: { workspaceRequest } })
  }

  async copy(target: SessionOperationTarget): Promise<void> {
    const { desktop, navigation, revision } = this.dependencies
    const { projectId, session } = target
    // The id is added below before the first wait, so a double click ends here. Copies of
    // different sessions may run side by side.
    if (this.state.pending.includes(session.id)) return
    this.set({ pending: [...this.state.pending, session.id], failure: null })
    // Read before the request and compared after it: if the counter has changed, the user has gone
    // elsewhere and the finished copy must not pull them away.
    const place = navigation.readNavigationCounter()
    // Asking again under the same id goes on with that copy and never makes a second.
    const operationId = session.forkOperation?.operationId ?? newId()
    const result = await askDesktop(
      () => desktop.workbench({ kind: 'sessionFork', revision, projectId, sourceSessionId: session.id, operationId }),
      '复制未完成，请重试。',
    )
    // Filters the current list, since other copies may have started or ended during the wait. It
    // comes before the outcome is judged, because a retry would be turned away while the id is
    // still listed.
    this.set({ pending: this.state.pending.filter(id => id !== session.id) })
    if (!result.ok) return this.fail(result.message)

    const fork: ForkOperation | undefined = result.value.sessionFork
    if (!fork) return this.fail('复制结果暂时不可用，请刷新后重试查询。')
    // A copy that is called completed but has no session id can't be opened, so it is reported as
    // unfinished and may be asked about again.
    if (fork.status !== 'completed' || !fork.sessionId) return this.reportUnfinished(target, fork)
    const hasStayed = !this.ended && place === navigation.readNavigationCounter()
    if (hasStayed) this.open(projectId, { id: fork.sessionId, archived: false })
  }

  /** Restores a session that is archived. */
  async archive({ projectId, session }: SessionOperationTarget): Promise<void> {
    const { desktop, navigation, revision } = this.dependencies
    // Views may refuse to be left, and that must be known before anything changes. The question
    // can take a while, so the store may have ended by the time it is answered.
    if (!(await navigation.requestLeave()) || this.ended) return
    const change = { revision, projectId, id: session.id, archived: !session.archived }
    const result = await askDesktop(() => desktop.workbench({ kind: 'sessionArchive', ...change }), unanswered)
    if (result.ok) this.dismissFailure()
    else this.fail(result.message)
  }

  rename(target: SessionOperationTarget): void {
    this.set({ dialog: { kind: 'rename', target, busy: false, error: '' } })
  }

  remove(target: SessionOperationTarget): void {
    this.set({ dialog: { kind: 'delete', target, busy: false, error: '' } })
  }

  closeDialog(): void {
    // A busy dialog stays, so that the result of its request still has a place to appear.
    if (!this.state.dialog?.busy) this.set({ dialog: null })
  }

  async submitDialog(name: string): Promise<void> {
    const { desktop, revision, shortcuts } = this.dependencies
    const { dialog } = this.state
    if (!dialog || dialog.busy) return
    // Set before the first wait, so a second Enter or click finds the dialog busy and sends
    // nothing.
    this.set({ dialog: { ...dialog, busy: true, error: '' } })
    const { projectId, session } = dialog.target
    const subject = { revision, projectId, id: session.id }
    const change =
      dialog.kind === 'rename'
        ? ({ kind: 'sessionRename', name: name.trim() } as const)
        : ({ kind: 'sessionDelete' } as const)
    const result = await askDesktop(() => desktop.workbench({ ...subject, ...change }), unanswered)
    // Done after the desktop has agreed, so a session that could not be deleted keeps its pin.
    if (result.ok && dialog.kind === 'delete') shortcuts.removePin({ projectId, sessionId: session.id })
    // `dialog` was read before the request, when `busy` was still false. Spreading it therefore
    // unlocks the dialog and adds the message in one step.
    this.set({ dialog: result.ok ? null : { ...dialog, error: result.message } })
  }

  dismissFailure(): void {
    this.set({ failure: null })
  }

  private reportUnfinished({ projectId, session }: SessionOperationTarget, forkOperation: ForkOperation): void {
    // The operation travels with the session, and `copy` takes its id from there instead of making
    // a new one. If the answer is unclear again, the next retry is built the same way.
    const retry = () => this.copy({ projectId, session: { ...session, forkOperation } })
    // An empty message falls back to the general text as well. A failed operation is settled, so
    // asking about it again is not offered.
    this.fail(forkOperation.message || '复制结果待确认', forkOperation.status === 'failed' ? undefined : retry)
  }

  private fail(text: string, retry?: () => Promise<void>): void {
    this.set({ failure: { id: newId(), text, retry } })
  }
}
