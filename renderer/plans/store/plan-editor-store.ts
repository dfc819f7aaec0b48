/*
 * Holds the one plan edit that is open, keeps a stored copy of it, and sends it to the service in
 * separate operations. Changes pass through `change` and `replace`, which set the state and queue
 * a write. While `save` works through its operations, the client calls `keepResult` with the
 * answers, which takes what was applied out of the edit.
 */
import {
  applySavedAnswer,
  beginPlanEdit,
  type CloudPlan,
  type CloudPlanAssociation,
  type CloudPlanConfig,
  type CloudPlanRun,
  defaultCloudPlanConfig,
  isConfigEdited,
  isResultEdited,
  mergeRunResults,
  type PlanEditState,
  type PlanResultEdit,
  planEditStateSchema,
} from '../../../common/plans/index.ts'
import { Store } from '../../base/index.ts'
import type { CloudPlansClient, KeepResult } from '../client/cloud-plans-client.ts'
import { PlanRequestError } from '../client/plan-request-error.ts'
import { planDraftKeys } from '../client/records.ts'

/** What the user has typed into the editor. Every change is stored, so it outlasts the window. */
export class PlanEditorStore extends Store<{ edit: PlanEditState | null }> {
  /**
   * The end of the chain of writes; each starts after the one before, so an older edit can't land
   * on a newer one.
   */
  private lastWrite = Promise.resolve()
  private isWriteQueued = false

  constructor(private readonly client: CloudPlansClient) {
    super({ edit: null })
  }

  async restore(): Promise<void> {
    const edit = await this.client.readStored(planDraftKeys.editor, planEditStateSchema)
    // An edit that was opened while the read was under way wins over the stored one.
    if (!this.state.edit) this.set({ edit })
  }

  openNew(day: string | null = null): void {
    const config = defaultCloudPlanConfig()
    // Revision 0 without an id stands for a plan to be created: `save` then posts to `/plans`
    // instead of patching.
    this.replace({ revision: 0, config: { ...config, schedule: { ...config.schedule, start_date: day } } })
  }

  open(plan: CloudPlan, runs: readonly CloudPlanRun[]): void {
    this.replace(beginPlanEdit(plan, runs))
  }

  close(): void {
    this.replace(null)
  }

  changeConfig(patch: Partial<CloudPlanConfig>): void {
    this.change(edit => ({ ...edit, config: { ...edit.config, ...patch } }))
  }

  /** Opens a new plan for it, unless one is being edited. */
  addAssociation(association: CloudPlanAssociation): void {
    if (!this.state.edit) this.openNew()
    this.changeConfig({ associations: [...(this.state.edit?.config.associations ?? []), association] })
  }

  changeResult(runId: string, patch: Partial<PlanResultEdit>): void {
    this.change(edit => {
      // For a run that isn't in the edit, the same object is returned, which `replace` takes as no
      // change.
      const entry = edit.results?.[runId]
      return entry ? { ...edit, results: { ...edit.results, [runId]: { ...entry, ...patch } } } : edit
    })
  }

  takeInRuns(runs: readonly CloudPlanRun[]): void {
    this.change(edit => mergeRunResults(edit, runs))
  }

  /** The next save then replaces that revision of the plan. */
  overrule(revision: number): void {
    this.change(edit => ({ ...edit, revision }))
  }

  /**
   * An arrow function, since it is passed on by itself and has to keep its `this`. The returned
   * promise lets the caller wait until the reduced edit is stored.
   */
  readonly keepResult: KeepResult = (path, result) => {
    this.change(edit => applySavedAnswer(edit, path, result))
    return this.lastWrite
  }

  /** One operation for the plan, and one for each corrected result. After a failure, only what is left is edited. */
  async save(): Promise<void> {
    const { edit } = this.state
    if (!edit) return
    const corrections = Object.values(edit.results ?? {}).filter(isResultEdited)
    // Checked ahead of all requests, so a blank summary can't stop a save half way.
    if (corrections.some(({ summary }) => !summary.trim())) throw new PlanRequestError('请填写修改后的执行结果摘要。')
    if (isConfigEdited(edit)) {
      const { id, revision: expected_revision, config } = edit
      const path = id ? `/plans/${id}` : '/plans'
      await this.client.submit(path, { expected_revision, config }, id ? 'PATCH' : 'POST', this.keepResult)
    }
    // One after the other: a refusal leaves the loop before later corrections are sent, and before
    // `close` would discard them.
    for (const entry of corrections) {
      await this.client.submit(`/runs/${entry.run.id}/results`, correctionOf(entry), 'POST', this.keepResult)
    }
    this.close()
  }

  private change(next: (edit: PlanEditState) => PlanEditState): void {
    if (this.state.edit) this.replace(next(this.state.edit))
  }

  private replace(edit: PlanEditState | null): void {
    if (edit === this.state.edit) return
    this.set({ edit })
    // Each write goes to the disk, so the keys that are pressed meanwhile share the next one.
    if (this.isWriteQueued) return
    this.isWriteQueued = true
    // The edit is read when the write begins, not when it is queued. Three keys pressed during one
    // write thus cause a single further write, with the last text. The flag is cleared first, so
    // that a later change queues its own.
    this.lastWrite = this.lastWrite.then(() => {
      this.isWriteQueued = false
      return this.client.store(planDraftKeys.editor, this.state.edit)
    })
  }
}

/**
 * `expected_revision` is that of the run as the edit holds it, not of a newer one. Detail and
 * artifacts can't be edited here and are sent back as they were.
 */
function correctionOf({ run, status, summary }: PlanResultEdit) {
  return {
    expected_revision: run.result_revision,
    status,
    summary: summary.trim(),
    detail: run.latest_result?.detail ?? '',
    artifacts: run.latest_result?.artifacts ?? [],
  }
}
