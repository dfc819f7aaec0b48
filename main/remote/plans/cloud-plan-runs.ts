/*
 * Carries a cloud plan from its authorization to a finished record. `execute` checks the plan,
 * records the run on disk and only then sends its message, so that a restart in between leaves a
 * trace. After that the record follows its turn: `observe` takes live connections, and `reconcile`
 * asks the runtime or the history when no connection is there. Both write through `change`, which
 * saves only real differences. A timer looks for overdue runs while any run is open.
 */
import { type ConversationState, sessionStateFromSnapshot } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type OperationResult,
  type PlanRunContext,
  type RemoteScope,
  type RemoteWorkspaceOperation,
  remoteMessageId,
} from '../../../common/remote/index.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { AgentConnection } from '../../agent/index.ts'
import {
  checkPlanRunAuthorization,
  currentSessionId,
  findDraftSession,
  isFinishedRecord,
  type PlanRunRecord,
  type SessionContext,
  stopNow,
  updateRemoteTaskRecord,
} from '../../sessions/index.ts'
import type { ReadAttachment } from '../operations/operation-step.ts'
import { performOperation } from '../operations/perform-operation.ts'
import { checkExecutionOptions } from '../operations/pre-checks.ts'
import { readSession } from '../reads/read-session.ts'
import { type IsLive, RemoteAccess } from '../workspace/remote-access.ts'
import { dropOldTurnEvents, recordTurnEvent } from './turn-events.ts'

interface CloudPlanRunsDependencies {
  context: SessionContext
  readAttachment?: ReadAttachment
}

/**
 * A run can outlast its limit by about this long before it is told to stop.
 */
const watchIntervalMs = 1000

const authorizationChanged = () => new DesktopError('SESSION_CHANGED', '账号或执行授权已变更。')

/** Runs what the cloud plans service sends, once for each execution id, and follows it to its end. */
export class CloudPlanRuns {
  private readonly context: SessionContext
  /** The execution ids that are being set up. */
  private readonly submissions = new Set<string>()
  private readonly timers = new Timers()
  /**
   * Set while the timer runs. Undefined is what lets `watch` start a new one.
   */
  private stopWatching: (() => void) | undefined

  constructor(private readonly dependencies: CloudPlanRunsDependencies) {
    this.context = dependencies.context
  }

  async execute(operation: RemoteWorkspaceOperation, scope: RemoteScope, isLive: IsLive): Promise<OperationResult> {
    const { context } = this
    // First, since only its refusal tells the service that the run has certainly not begun.
    const plan = checkPlanRunAuthorization(operation, this.nowSeconds)
    checkExecutionOptions(operation, scope)
    const { execution_id } = plan
    await context.ready()
    const access = new RemoteAccess({ context, scope, isLive, closedError: authorizationChanged })
    access.check()

    // A recorded run is answered from its record, whatever became of it, and its message is not
    // sent again.
    const known = context.data.planRuns?.[execution_id]
    if (known) return answerRepeat(known, operation, plan)
    // No await lies between the look at the records and the `add` below, so two simultaneous
    // deliveries can't both get through. The second one is told that the outcome is still open.
    if (this.submissions.has(execution_id)) throw new Error('PLAN_EXECUTION_UNCONFIRMED')
    this.submissions.add(execution_id)
    try {
      const run = await this.record(access, operation, plan)
      return { ...(await this.send(access, operation, run)), execution_id }
    } finally {
      // From here on the saved record stops a repeat. If recording failed there is none, and the
      // same execution may be tried again.
      this.submissions.delete(execution_id)
    }
  }

  /**
   * Call this whenever a connection changes. Runs are matched by their session's current id, since
   * a draft's id is replaced when it becomes a thread. The turn's end is noted for sessions
   * without a plan run as well.
   */
  observe(connection: AgentConnection): void {
    const { context } = this
    const { state, waitingHitl } = connection
    if (!state.threadId) return
    for (const run of this.openRuns()) {
      if (currentSessionId(context.data, run.session_id) !== state.threadId) continue
      this.change(run, () => this.follow(run, state, waitingHitl || state.approvals.length > 0))
    }
    if (recordTurnEvent(context.data, connection, this.nowSeconds)) context.saveSoon()
  }

  /** For the runs that nobody has watched, as after a restart. Only a change is saved. */
  async reconcile(access: RemoteAccess): Promise<void> {
    const { context } = this
    // A run that is still being set up has no turn yet because its send is under way. Looking into
    // it now could call it failed while its message is leaving.
    for (const run of this.openRuns().filter(({ id }) => !this.submissions.has(id))) {
      access.check()
      // What can't be found out now leaves the run `reconciling`, and is asked again with the next catalogue.
      if (!run.turn_id) await this.findTurn(access, run).catch(context.report)
      // A live connection knows more than the stored history, so the history is read only without
      // one.
      const connection = context.runtimes.get(currentSessionId(context.data, run.session_id))
      if (connection) this.observe(connection)
      else await this.settleFromHistory(access, run)
    }
    if (dropOldTurnEvents(context.data, this.nowSeconds)) context.saveSoon()
    this.watch()
  }

  close(): void {
    this.timers.close()
  }

  private async record(access: RemoteAccess, operation: RemoteWorkspaceOperation, plan: PlanRunContext) {
    const { context } = this
    const { project } = await access.after(access.project(operation.project_id, { refuseArchived: true }))
    // A plan that names no session gets a new draft. Its creation has an operation id of its own,
    // so a repeat finds the same draft.
    const sessionId = operation.session_id || (await this.perform(access, operation, 'session.create')).session_id
    access.check()
    const { execution_id: id, plan_id, binding_revision, max_run_minutes, result_required } = plan
    const run: PlanRunRecord = {
      id,
      plan_id,
      binding_revision,
      max_run_minutes,
      result_required,
      operation_id: operation.operation_id,
      project_id: project.id,
      session_id: sessionId ?? '',
      state: 'dispatching',
      started_at: this.nowSeconds,
      updated_at: this.nowSeconds,
    }
    // Saved before anything is sent. If the app stops between here and the send, the run is found
    // again as `dispatching`, and `reconcile` can ask what became of its message.
    context.data.planRuns = { ...context.data.planRuns, [id]: run }
    await context.persist()
    this.watch()
    return run
  }

  private async send(access: RemoteAccess, operation: RemoteWorkspaceOperation, run: PlanRunRecord) {
    const { context } = this
    // Taken before the send, so that a failure which arrives after the state has been replaced is
    // not written into it.
    const sameState = context.stateFence()
    try {
      const sent = await this.perform(access, { ...operation, session_id: run.session_id }, 'session.send')
      access.check()
      run.session_id = sent.session_id ?? run.session_id
      // An observed connection may have filled in the turn while the send was still awaited, and
      // that value stays.
      run.turn_id ??= sent.turn_id
      const connection = context.runtimes.get(run.session_id)
      if (connection) this.observe(connection)
      await context.persist()
      return sent
    } catch (error) {
      // The error goes on to the caller in any case; the record only keeps what the failure means
      // for the run.
      if (sameState.holds) this.change(run, () => this.noteFailure(run, error))
      throw error
    }
  }

  private perform(
    { scope, isLive }: RemoteAccess,
    plan: RemoteWorkspaceOperation,
    kind: 'session.create' | 'session.send',
  ) {
    // Operation `p1` becomes `new_p1` and `send_p1`, so the two steps don't pass for repeats of
    // each other. `findTurn` builds the `send_` form again to ask for the receipt, so the two
    // places must change together.
    const operation_id = `${kind === 'session.create' ? 'new' : 'send'}_${plan.operation_id}`
    // The plan's context is taken off, and the step goes on as an ordinary session operation
    // within a scope marked as a plan's.
    const operation = { ...plan, kind, operation_id, plan_context: undefined }
    return performOperation({ ...this.dependencies, operation, scope: { ...scope, plan: true }, isLive })
  }

  /** A send is refused only when its message can't have left. */
  private noteFailure(run: PlanRunRecord, error: unknown): void {
    if (isFinishedRecord(run)) return
    // A known refusal without a turn ends the run as failed. Any other error, or one that comes
    // after a turn is known, leaves the outcome open for `reconcile`.
    if (error instanceof DesktopError && !run.turn_id) this.failUnsent(run, error.message)
    else run.state = 'reconciling'
  }

  /** Asks the runtime whether it took the message of a run whose send was cut off. */
  private async findTurn(access: RemoteAccess, run: PlanRunRecord): Promise<void> {
    const { context } = this
    const sessionId = currentSessionId(context.data, run.session_id)
    // A draft becomes a thread, and that is saved, before its first message leaves.
    if (findDraftSession(context.data, sessionId)) return this.change(run, () => this.failUnsent(run))
    const connection = await access.after(context.getRuntime(sessionId, true))
    const receipt = await access.after(connection.checkMessageReceipt(remoteMessageId(`send_${run.operation_id}`)))
    // A receipt with neither a turn nor a rejection changes nothing, and the question is put again
    // next time.
    this.change(run, () => {
      run.turn_id ??= receipt.turnId
      if (receipt.state === 'rejected') this.failUnsent(run)
    })
  }

  private async settleFromHistory(access: RemoteAccess, run: PlanRunRecord): Promise<void> {
    // A history that can't be read counts as unknown, not as failed. The check after it throws if
    // the access has ended, before the record is touched.
    const snapshot = await readSession(access, run.session_id).catch(() => undefined)
    access.check()
    this.change(run, () => {
      if (snapshot) this.follow(run, sessionStateFromSnapshot(snapshot), false)
      // Without a connection an unfinished turn can't be followed, so whatever open state `follow`
      // left is replaced.
      if (!isFinishedRecord(run)) run.state = 'reconciling'
    })
  }

  private follow(run: PlanRunRecord, state: ConversationState, isWaiting: boolean): void {
    run.session_id = state.threadId ?? run.session_id
    updateRemoteTaskRecord(run, state, isWaiting, this.context.clock.now())
  }

  /**
   * A finished run keeps its outcome, so a late failure can't overwrite it.
   */
  private failUnsent(run: PlanRunRecord, summary = '消息尚未发送，请稍后重试。'): void {
    if (isFinishedRecord(run)) return
    run.state = 'failed'
    run.summary = summary
    run.finished_at = this.nowSeconds
  }

  /** A connection changes with every streamed piece. Only what changes the run moves its time and is saved. */
  private change(run: PlanRunRecord, apply: () => void): void {
    const { updated_at } = run
    const before = JSON.stringify(run)
    apply()
    // Put back before the comparison, so that a time moved by `apply` alone does not count as a
    // change.
    run.updated_at = updated_at
    if (JSON.stringify(run) === before) return
    run.updated_at = this.nowSeconds
    this.context.saveInBackground()
  }

  private watch(): void {
    // `??=` keeps it to one timer, however many runs begin.
    if (this.openRuns().length > 0) this.stopWatching ??= this.timers.every(watchIntervalMs, () => this.stopOverdue())
  }

  private stopOverdue(): void {
    const { context } = this
    const runs = this.openRuns()
    for (const { session_id, turn_id, started_at, max_run_minutes } of runs) {
      const state = context.runtimes.get(currentSessionId(context.data, session_id))?.state
      const isOverdue = this.nowSeconds >= started_at + max_run_minutes * 60
      // A run of one minute that started at second 1000 is overdue from 1060. It is stopped only
      // while its own turn is the one running, so a later turn in the same session is left alone.
      if (!isOverdue || !turn_id || state?.turnId !== turn_id || state.status !== 'running') continue
      // Not awaited, so a slow stop does not hold up the other runs. The record changes when the
      // ended turn is observed.
      stopNow(context, session_id).catch(context.report)
    }
    // With no open run left the timer ends; the next `record` or `reconcile` starts it again.
    if (runs.length > 0) return
    this.stopWatching?.()
    this.stopWatching = undefined
  }

  private openRuns(): PlanRunRecord[] {
    // Finished runs stay in the data, where they answer repeats.
    return Object.values(this.context.data.planRuns ?? {}).filter(run => !isFinishedRecord(run))
  }

  private get nowSeconds(): number {
    return this.context.clock.now() / 1000
  }
}

/**
 * The same execution id is a true repeat only with the same operation and binding revision. Sent
 * again under revision 2 after 1, it throws. The turn id is undefined while no turn is known.
 */
function answerRepeat(run: PlanRunRecord, { operation_id }: RemoteWorkspaceOperation, plan: PlanRunContext) {
  if (run.operation_id !== operation_id || run.binding_revision !== plan.binding_revision) {
    throw new Error('PLAN_IDEMPOTENCY_CONFLICT')
  }
  return { session_id: run.session_id, turn_id: run.turn_id }
}
