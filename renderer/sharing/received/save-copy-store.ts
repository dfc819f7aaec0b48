/*
 * Saves a received share by asking the main process for one step after another and showing the
 * task that comes back. On start it looks for the revision and an earlier task for the same place;
 * save does nothing until that revision is known. One run then starts the task and resumes it
 * until it settles, fails, is stopped or reaches the cap. Answers that arrive after the store has
 * ended or the account has changed are dropped.
 */
import { isSettled, type ShareCopyTask } from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { askDesktop, askDesktopOrThrow, onWindowEvent, raiseWindowEvent, Store } from '../../base/index.ts'
import { findRevision } from '../share-requests.ts'
import type { SharePlace } from './read-share.ts'

/** The start, and a step for each of the most items that a share can hold. */
const maxResultsPerRun = 101

interface SaveCopyState {
  /** Absent until the earlier tasks are known, and again once the account has changed. */
  revision?: number
  task?: ShareCopyTask
  busy: boolean
  error: string
}

/** Drives the saving of a share into the drive, step by step. The task itself lives in the main process. */
export class SaveCopyStore extends Store<SaveCopyState> {
  /**
   * Goes up once and never down: after a change of account this store stays idle.
   */
  private accountChanged = false
  private stopWanted = false

  constructor(
    private readonly place: SharePlace,
    private readonly title: string,
  ) {
    super({ busy: false, error: '' })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => {
        this.set({ task: undefined, revision: undefined, busy: false })
        this.accountChanged = true
      }),
    )
    void this.findEarlierTask()
  }

  async save(): Promise<void> {
    const { busy, revision, task } = this.state
    if (busy || revision === undefined) return
    this.stopWanted = false
    this.set({ busy: true, error: '' })
    try {
      // An unfinished or failed task goes on under its id; a cancelled one gives way to a new id.
      await this.runSteps(task && task.status !== 'cancelled' ? task.id : newId(), revision)
      // Raised even when the run stopped early, but not when a step threw.
      if (this.isLive) raiseWindowEvent('vrd:library-updated')
    } catch (failure) {
      this.show({ error: failureText(failure, '保存暂不可用') })
    }
    this.show({ busy: false })
  }

  async cancelRest(): Promise<void> {
    const { task, revision } = this.state
    // Set before the check for a task, so that a run whose start is still unanswered stops as
    // well.
    this.stopWanted = true
    if (!task || revision === undefined) return
    const result = await askDesktop(() => window.desktop.share({ kind: 'copy-cancel', id: task.id, revision }))
    this.show(result.ok ? { task: result.value.copy, error: result.value.copy.error ?? '' } : { error: result.message })
  }

  private async runSteps(id: string, revision: number): Promise<void> {
    const { place, title } = this
    let step = await askDesktopOrThrow(() =>
      window.desktop.share({ kind: 'copy-start', id, ...place, title, revision }),
    )
    // A task longer than the cap ends its run here without an error, and the next save carries on
    // with it.
    for (let seen = 0; seen < maxResultsPerRun && this.isLive; seen++) {
      const task = step.copy
      if (!task) throw new Error('保存状态未确认')
      // Shown before the error is thrown, so the state keeps both the progress and the id to
      // resume.
      this.set({ task })
      if (task.error) throw new Error(task.error)
      // Looked at after each answer: a step under way is finished and shown before the run ends.
      if (isSettled(task) || this.stopWanted) return
      step = await askDesktopOrThrow(() => window.desktop.share({ kind: 'copy-resume', id, revision }))
    }
  }

  private async findEarlierTask(): Promise<void> {
    const revision = await findRevision()
    if (revision === undefined) return this.show({ error: '请先登录' })
    const result = await askDesktop(() => window.desktop.share({ kind: 'copy-jobs', revision }))
    if (!result.ok) return this.show({ error: result.message })
    const { deliveryId, nestedPath } = this.place
    const task = result.value.copies.find(
      copy => copy.deliveryId === deliveryId && copy.nestedPath === nestedPath && copy.status !== 'cancelled',
    )
    // Set together, so that saving opens no earlier than the task to resume is known.
    this.show({ revision, task })
  }

  private get isLive(): boolean {
    return !this.ended && !this.accountChanged
  }

  private show(patch: Partial<SaveCopyState>): void {
    if (this.isLive) this.set(patch)
  }
}
