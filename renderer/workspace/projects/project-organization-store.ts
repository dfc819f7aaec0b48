/*
 * Holds the user's order of the projects and sends reads and changes of it to the desktop. Both go
 * through `send`, which takes over the answer or keeps the old value and sets `error`. The
 * constructor's `revision` goes with each request, while `value.revision` tells which state of the
 * order is held.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import {
  emptyProjectOrganization,
  type ProjectOrganization,
  type ProjectOrganizationAction,
  type ProjectOrganizationChange,
} from '../../../common/projects/index.ts'
import { askDesktop, Store } from '../../base/index.ts'

/**
 * Works on each member of the union by itself. A plain `Omit` would keep only the keys that all of
 * them share.
 */
type WithoutRevision<Change> = Change extends unknown ? Omit<Change, 'expectedRevision'> : never

/** The order that the user has given the projects. */
export class ProjectOrganizationStore extends Store<{ value: ProjectOrganization; ready: boolean; error: string }> {
  private changing = false

  constructor(
    private readonly desktop: DesktopApi,
    private readonly revision: number,
  ) {
    super({ value: emptyProjectOrganization(), ready: false, error: '' })
  }

  protected override onStart(): void {
    void this.refresh()
  }

  async refresh(): Promise<void> {
    await this.send({ kind: 'read' }, '无法读取工作区')
  }

  /** Returns whether it was done. One that meets another is refused. */
  async change(change: WithoutRevision<ProjectOrganizationChange>): Promise<boolean> {
    if (this.changing || this.ended) return false
    // Set before the first await, so that a second call made right away already finds it.
    this.changing = true
    const isDone = await this.send({ ...change, expectedRevision: this.state.value.revision }, '工作区操作失败')
    this.changing = false
    return isDone
  }

  private async send(action: ProjectOrganizationAction, messageIfUnanswered: string): Promise<boolean> {
    const { desktop, revision } = this
    const result = await askDesktop(() => desktop.projectOrganization({ revision, action }), messageIfUnanswered)
    // A late answer can't undo a newer one: when revision 5 is held, a 4 is passed over, though
    // the call still returns true. An equal revision is taken, which also clears an earlier error.
    if (!result.ok) this.set({ error: result.message })
    else if (result.value.revision >= this.state.value.revision)
      this.set({ value: result.value, ready: true, error: '' })
    return result.ok
  }
}
