import {
  type CalendarView,
  type CloudPlan,
  type PlanCapabilities,
  planDayKey,
  planErrorMessage,
} from '../../../common/plans/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { endAll, keepUnchanged, onWindowEvent, Store } from '../../base/index.ts'
import type { CloudPlansClient } from '../client/cloud-plans-client.ts'
import { type CloudPlansSnapshot, pageSchemas } from '../client/records.ts'
import { takePendingAssociation } from './pending-association.ts'
import type { PlanAction } from './plan-actions.ts'
import { PlanEditorStore } from './plan-editor-store.ts'
import { noPlanFilter, type PlanFilter } from './plan-filter.ts'
import { SelectedPlanStore } from './selected-plan-store.ts'

export type PlansView = CalendarView | 'list'

interface PlansState {
  snapshot: CloudPlansSnapshot
  capabilities?: PlanCapabilities
  /** The last refresh or poll reached the service. */
  connected: boolean
  saving: boolean
  /** The journal holds an operation whose outcome is unknown. */
  pending: boolean
  /** What is stored on this computer has been read. */
  loaded: boolean
  message: string
  filter: PlanFilter
  view: PlansView
  /** The one that the calendar shows. */
  day: string
  today: string
}

export const pollIntervalMs = 5000

export function selectLocked({ saving, pending, connected, capabilities }: PlansState): boolean {
  return saving || pending || !connected || !capabilities?.writable
}

/** The plans of one account revision: what the service last said of them, and the changes that the user asks for. */
export class PlansStore extends Store<PlansState> {
  readonly selected: SelectedPlanStore
  readonly editor: PlanEditorStore
  private active = false
  /** The message is about a read, so after an outage it is no longer true. */
  private tellsOfRead = false
  private refreshing?: Promise<void>
  /** Polls would pile up on a dead line. */
  private readonly polls = new SingleFlight<void>()

  constructor(readonly client: CloudPlansClient) {
    const today = planDayKey(Date.now())
    super({
      snapshot: { items: [], proposals: [], targets: [], revision: 0, at: 0 },
      connected: false,
      saving: false,
      pending: false,
      loaded: false,
      message: '',
      filter: noPlanFilter,
      view: 'week',
      day: today,
      today,
    })
    this.selected = new SelectedPlanStore({ client, onFailure: error => this.tellOfRead(error) })
    this.editor = new PlanEditorStore(client)
  }

  protected override onStart(): void {
    const { selected, editor } = this
    this.endWithView(
      selected.start(),
      editor.start(),
      selected.subscribe(() => editor.takeInRuns(selected.state.runs)),
      editor.subscribe(() => this.selectEditedPlan()),
    )
    void this.load()
  }

  /** The page is shown. Returns the function for when it is left. */
  activate(): Unsubscribe {
    this.active = true
    this.followToday()
    this.takeAssociation()
    void this.refresh()
    return endAll(
      this.timers.every(pollIntervalMs, () => void this.polls.run(() => this.poll())),
      onWindowEvent('online', () => void this.refresh()),
      onWindowEvent('focus', () => void this.refresh()),
      () => {
        this.active = false
      },
    )
  }

  findPlan(id: string | undefined): CloudPlan | undefined {
    return this.state.snapshot.items.find(plan => plan.id === id)
  }

  refresh(): Promise<void> {
    this.refreshing ??= this.readAnew().finally(() => {
      this.refreshing = undefined
    })
    return this.refreshing
  }

  show(choice: Partial<Pick<PlansState, 'view' | 'day'>>): void {
    this.set(choice)
  }

  narrow(choice: Partial<PlanFilter>): void {
    const { filter } = this.state
    this.set({ filter: { ...filter, project: choice.computer ? 'all' : filter.project, ...choice } })
  }

  dismissMessage(): void {
    this.set({ message: '' })
  }

  /** While a saved plan is edited, the selection is that plan's: its runs are what the editor corrects. */
  select(id: string): void {
    if (this.editor.state.edit?.id) return
    // In this plan's details, an earlier failure would read as being about it.
    this.dismissMessage()
    void this.selected.select(id)
  }

  act({ id, revision }: CloudPlan, action: PlanAction): Promise<void> {
    return this.submit(`/plans/${id}/actions`, { expected_revision: revision, action })
  }

  runNow({ id, revision }: CloudPlan): Promise<void> {
    return this.submit(`/plans/${id}/runs`, { expected_revision: revision })
  }

  cancelRun(runId: string): Promise<void> {
    return this.runPlanAction(async () => {
      await this.client.submit(`/runs/${runId}/cancel`, {})
      await this.selected.read()
    })
  }

  decide(proposalId: string, decision: 'confirm' | 'cancel'): Promise<void> {
    return this.submit(`/proposals/${proposalId}/decision`, { decision })
  }

  /** An earlier failure would read as being about the new plan. */
  create(day?: string): void {
    this.dismissMessage()
    this.editor.openNew(day)
  }

  edit(plan: CloudPlan): void {
    this.dismissMessage()
    this.editor.open(plan, this.selected.state.runs)
  }

  /** What the service has refused of the edit is given up with it. */
  closeEditor(): void {
    this.editor.close()
    this.dismissMessage()
  }

  saveEdit(): Promise<void> {
    return this.runPlanAction(() => this.editor.save())
  }

  verifyEarlierOperation(): Promise<void> {
    return this.runPlanAction(() => this.client.recover(this.editor.keepResult))
  }

  private submit(path: string, body: object): Promise<void> {
    return this.runPlanAction(() => this.client.submit(path, body))
  }

  private async runPlanAction(action: () => Promise<unknown>): Promise<void> {
    if (this.state.saving) return
    this.set({ saving: true, message: '' })
    try {
      await action()
      await this.refreshAfterChange()
    } catch (error) {
      const { code } = fieldsOf(error)
      const isResultConflict = code === 'PLAN_RESULT_CONFLICT'
      if (isResultConflict || code === 'PLAN_REVISION_CONFLICT') await this.refreshAfterChange()
      if (isResultConflict) this.say('执行结果已在其他设备更新，当前输入已保留，请核对下方最新结果。')
      else this.tell(error)
    }
    await this.readJournal()
    this.set({ saving: false })
    this.takeAssociation()
  }

  /** A refresh that is under way may have read the plans before the change. */
  private async refreshAfterChange(): Promise<void> {
    await this.refreshing
    if (!this.ended) await this.refresh()
  }

  /** Each by itself, so that a damaged copy of the plans doesn't cost the user an unsaved edit. */
  private async load(): Promise<void> {
    const reads = [this.showStoredPlans(), this.readJournal(), this.editor.restore()]
    await Promise.all(reads.map(read => read.catch(error => this.tell(error))))
    this.set({ loaded: true })
    this.takeAssociation()
  }

  private async showStoredPlans(): Promise<void> {
    const snapshot = await this.client.cache()
    // The service may have been faster.
    if (!snapshot || this.state.snapshot.at > 0) return
    this.set({ snapshot })
    this.selectEditedPlan()
  }

  private async readJournal(): Promise<void> {
    try {
      this.set({ pending: (await this.client.pending()) !== null })
    } catch (error) {
      this.tell(error)
    }
  }

  private async readAnew(): Promise<void> {
    try {
      const { capabilities, cache } = await this.client.refresh()
      const { snapshot, connected } = this.state
      this.set({ capabilities, snapshot: keepUnchanged(snapshot, cache) })
      this.noteConnection()
      if (!connected || cache.revision !== snapshot.revision) void this.selected.readQuietly()
      this.selectEditedPlan()
    } catch (error) {
      this.set({ connected: false })
      this.tellOfRead(error)
    }
  }

  /** The page lives for as long as the window, which may be days. A day that the user has chosen stays. */
  private followToday(): void {
    const today = planDayKey(Date.now())
    const { day, today: before } = this.state
    this.set({ today, day: day === before ? today : day })
  }

  private async poll(): Promise<void> {
    if (document.hidden || this.refreshing) return
    this.followToday()
    const { at, revision } = this.state.snapshot
    const changes = await this.client.get(`/changes?cursor=${revision}`, pageSchemas.changes).catch(() => undefined)
    if (!changes) {
      // Once a later read has succeeded, the line that this poll was lost on is no longer the one in use.
      if (at === this.state.snapshot.at) this.set({ connected: false })
      return
    }
    // A page that began offline has never been told that it may write.
    if (changes.items.length > 0 || !this.state.capabilities) return this.refresh()
    if (!this.state.connected) void this.selected.readQuietly()
    this.noteConnection()
  }

  private noteConnection(): void {
    if (this.tellsOfRead && !this.state.connected) this.say('')
    this.set({ connected: true })
  }

  private selectEditedPlan(): void {
    const id = this.editor.state.edit?.id
    if (id && id !== this.selected.state.id && this.findPlan(id)) void this.selected.select(id)
  }

  private takeAssociation(): void {
    const { loaded, pending } = this.state
    // The earlier operation may turn out to have made a plan, and its result would be taken for the new one's.
    const mayOpen = this.editor.state.edit !== null || !pending
    const association = this.active && loaded && mayOpen && !this.ended && takePendingAssociation()
    if (association) this.editor.addAssociation(association)
  }

  private tell(error: unknown): void {
    this.say(planErrorMessage(error))
  }

  private tellOfRead(error: unknown): void {
    this.tell(error)
    this.tellsOfRead = true
  }

  private say(message: string): void {
    this.tellsOfRead = false
    this.set({ message })
  }
}
