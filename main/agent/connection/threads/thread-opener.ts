/*
 * Brings the connection's state in line with a thread in the runtime. Opening reads the thread,
 * checks its folder, shows it empty, recalls its tools, resumes it and then loads its history.
 * Reconciling follows much the same path after an interruption, but keeps what is shown and also
 * asks what became of one turn. Every long wait may outlive its purpose, so fences guard the
 * steps, and resuming runs inside the router's `holdingRequests`.
 */
import type { ConversationState } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { Fence } from '../../../../common/fence.ts'
import type { RequestParams, RequestResult, RuntimeThread, TurnRecovery } from '../../../../common/runtime/index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'
import type { TurnProgress } from '../notifications/turn-progress.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import type { RuntimeRouter } from '../runtime/runtime-router.ts'
import { loadingCancelled, type ThreadHistory } from './thread-history.ts'
import {
  agentCapabilities,
  invalidThread,
  isPaginated,
  isUnstartedThread,
  longRequestMs,
  newestTurnPage,
  readThread,
  readWholeThread,
  shortRequestMs,
} from './thread-queries.ts'
import type { ThreadSetup } from './thread-setup.ts'
import type { ToolRecords } from './tool-records.ts'

interface ThreadOpenerDependencies {
  context: ConnectionContext
  connector: RuntimeConnector
  router: RuntimeRouter
  turns: TurnProgress
  setup: ThreadSetup
  history: ThreadHistory
}

type Resumed = RequestResult<'thread/resume'>
/**
 * Narrows the turn to a string: without a turn, `reconcileTask` answers before any recovery is
 * asked for.
 */
type RecoverParams = RequestParams<'turn/recover'> & { turnId: string }

export interface ReconcileRequest {
  /**
   * Null when there is no turn to recover. The thread is then merely resumed, and the outcome is
   * `ready`.
   */
  turnId: string | null
  /** Lets the runtime refuse an older recovery after a newer one. */
  generation: number
  signal: AbortSignal
  /**
   * `check` only asks how the turn stands. The other two reopen the turn before the request goes
   * out.
   */
  action: 'check' | 'resume' | 'resumeAfterStop'
}

/** Brings the state in line with a thread that the runtime has: when a session opens, and after an interruption. */
export class ThreadOpener {
  constructor(private readonly dependencies: ThreadOpenerDependencies) {}

  async openKnownThread(threadId: string): Promise<ConversationState> {
    const { context, connector, router, setup, history } = this.dependencies
    const client = await connector.connect()
    const beforeOpening = context.threadScope(loadingCancelled)
    if (context.isMultiAgent) await agentCapabilities(client)
    const thread = await beforeOpening.after(this.readOwnThread(client, threadId))
    history.showThread(threadId)
    // The fence above belongs to what was shown before. `showThread` has moved on from that, so
    // the steps from here need a fence of their own.
    const fence = context.threadScope(loadingCancelled)
    const { records, notice } = await fence.after(setup.recall(thread))
    if (notice) {
      // With a notice the thread is shown but not resumed. `readOwnThread` leaves the turns out,
      // so a thread without pages has to be read again as a whole.
      context.state.error = notice
      await this.loadHistory(isPaginated(thread) ? thread : await readWholeThread(client, threadId), fence)
    } else {
      const resumed = await router.holdingRequests(() => this.resumeForOpening(client, thread, records, fence))
      // The turns come from the resumption, since `thread` was read without them. Without a
      // resumption the thread never had a turn, and there is no history to load.
      if (resumed) await this.loadHistory({ ...thread, turns: resumed.thread.turns }, fence)
      if (resumed) await context.subAgents?.setUp()
    }
    context.changed()
    return context.state
  }

  async reconcileTask({ turnId, generation, signal, action }: ReconcileRequest): Promise<TurnRecovery> {
    const { context, connector, router, setup, history } = this.dependencies
    // A failed turn sets off a stop of its own, which must not count as the end of this recovery.
    await context.untilClosed().after(context.afterStop())
    if (signal.aborted) throw new DesktopError('CANCELLED', '恢复已取消。')
    // A change in any of these four ends the recovery: the caller's signal, the owner, the epoch
    // or the thread shown.
    const readMarks = () => [signal.aborted, context.owner, context.epoch, context.state.threadId]
    const fence = new Fence(readMarks, 'CANCELLED', '恢复已取消。')
    // Comes before `connect`, so that a client whose runtime is gone is put away before a client
    // is asked for.
    await fence.after(connector.stopDisconnectedClient())
    const client = await fence.after(connector.connect())
    const { threadId } = context.state
    if (!threadId) return { state: 'ready' }
    const thread = await fence.after(this.readOwnThread(client, threadId, shortRequestMs))
    const { records } = await fence.after(setup.recall(thread))

    const { resumed, recovery } = await router.holdingRequests(async () => {
      // A thread with a turn to recover can't be unstarted, so in that case a failed resume is
      // thrown at once instead of being looked into.
      const resumed = await fence.after(
        this.resume(client, thread, records, { mayBeUnstarted: !turnId, timeoutMs: shortRequestMs }),
      )
      if (resumed && resumed.thread.id !== threadId) throw invalidThread('恢复的会话身份不一致。')
      if (!turnId) return { resumed, recovery: { state: 'ready' } as TurnRecovery }
      // Takes in the newest turn's times before the outcome is applied, because the closing event
      // reads its end time from them.
      for (const turn of resumed?.initialTurnsPage?.data ?? []) context.rememberTurn(turn)
      return { resumed, recovery: await this.recoverTurn(client, { threadId, turnId, generation, action }, fence) }
    })

    // Reached without a resumption only when no turn was asked for and the thread never had one,
    // so there is nothing to run.
    if (!resumed) context.state.status = 'idle'
    if (recovery.state === 'ready') context.state.error = undefined
    if (resumed) {
      await fence.after(Promise.resolve(context.subAgents?.setUp()))
      // Items may have been missed during the interruption, so the newest page is read again and
      // merged into what is shown.
      history.rewind()
      await fence.after<unknown>(
        isPaginated(thread) ? history.moreHistory() : history.addWholeTurns(resumed.thread.turns, fence),
      )
    }
    context.changed()
    return recovery
  }

  private async readOwnThread(client: RuntimeClient, threadId: string, timeoutMs?: number): Promise<RuntimeThread> {
    const thread = await readThread(client, threadId, timeoutMs)
    // Refuses a thread of another folder before anything of it reaches the state.
    if (thread.cwd !== this.dependencies.context.state.workspace?.path) throw invalidThread('会话目录与项目不一致。')
    return thread
  }

  /** Returns nothing for a thread that never had a turn. */
  private async resume(
    client: RuntimeClient,
    thread: RuntimeThread,
    records: ToolRecords,
    { mayBeUnstarted = true, timeoutMs = longRequestMs } = {},
  ): Promise<Resumed | undefined> {
    const { context, setup } = this.dependencies
    // A paginated thread brings just its newest turn, without items, because its history is loaded
    // page by page later. Any other thread brings all its turns at once.
    const request = {
      threadId: thread.id,
      ...setup.threadFields(records, thread.parentThreadId),
      ...(isPaginated(thread) ? { excludeTurns: true, initialTurnsPage: newestTurnPage } : { excludeTurns: false }),
    }
    const resumed = await client.request('thread/resume', request, timeoutMs).catch(async error => {
      if (!mayBeUnstarted || !(await isUnstartedThread(context, client, thread.id, error))) throw error
      return undefined
    })
    // An answer from a client that has been replaced meanwhile must not change the mark. It holds
    // the id of a thread that exists but never had a turn, and null after a real resumption.
    if (context.client === client) context.metadataOnlyThread = resumed ? null : thread.id
    return resumed
  }

  private async resumeForOpening(client: RuntimeClient, thread: RuntimeThread, records: ToolRecords, fence: Fence) {
    const { context } = this.dependencies
    const resumed = await fence.after(this.resume(client, thread, records))
    if (!resumed) return undefined
    if (resumed.thread.id !== thread.id || resumed.thread.cwd !== thread.cwd) {
      throw invalidThread('恢复的会话与项目不一致。')
    }
    // A paginated thread answers with a page, others with their turns; either serves to find a
    // turn still in progress.
    const turns = resumed.initialTurnsPage?.data ?? resumed.thread.turns ?? []
    for (const turn of turns) context.rememberTurn(turn)
    const running = turns.find(({ status }) => status === 'inProgress')
    // Only an idle state is changed, so a status set while the resumption was under way stands. An
    // `active` thread with no running turn in the list shows as running with no turn id.
    if (context.state.status === 'idle' && (running || resumed.thread.status?.type === 'active')) {
      context.state.status = 'running'
      context.state.turnId = running?.id ?? null
    }
    return resumed
  }

  private async loadHistory(thread: RuntimeThread, fence: Fence): Promise<void> {
    const { history } = this.dependencies
    if (!isPaginated(thread)) return history.addWholeTurns(thread.turns, fence)
    // The navigation goes first, because `moreHistory` hands its turn ids to the merge.
    await history.loadNavigation()
    await history.moreHistory()
  }

  private async recoverTurn(client: RuntimeClient, request: RecoverParams, fence: Fence): Promise<TurnRecovery> {
    const { turnId, action } = request
    // A recovered turn speaks as soon as the runtime has answered, and may even end before the answer is read.
    const undoReopening = action === 'check' ? undefined : this.dependencies.turns.reopen(turnId)
    const recovery = await fence.after(client.request('turn/recover', request, shortRequestMs)).catch(error => {
      undoReopening?.()
      throw error
    })
    // For any other outcome the reopening is taken back before the outcome is applied, as it is
    // when the request fails.
    if (recovery.state !== 'running') undoReopening?.()
    this.applyRecovery(turnId, recovery, action)
    return recovery
  }

  /**
   * Outcomes such as `ready` or `blocked` leave status and turn as they are. `completed` keeps its
   * name in the state, while `stopped` becomes `interrupted`.
   */
  private applyRecovery(turnId: string, { state: outcome }: TurnRecovery, action: ReconcileRequest['action']): void {
    const { context, turns } = this.dependencies
    const { state, events } = context
    if (outcome !== 'running' && outcome !== 'completed' && outcome !== 'stopped') return
    // The turn was reopened before the request, so if it is finished by now, it ended before the
    // answer was read and stays ended. After a `check` nothing was reopened: the finish is an old
    // one, and `running` wins.
    if (outcome === 'running' && action !== 'check' && turns.isFinished(turnId)) return
    state.turnId = turnId
    state.error = undefined
    if (outcome === 'running') {
      turns.reopen(turnId)
      state.status = 'running'
      events.emit('execution-status', { kind: 'started', turnId, requestId: context.executionRequestId })
      return
    }
    const status = outcome === 'completed' ? 'completed' : 'interrupted'
    state.status = status
    // Comes before the event, whose `endedAt` is read from the timings.
    context.rememberTurn({ id: turnId, status })
    events.emit('execution-status', {
      kind: 'terminal',
      turnId,
      status,
      endedAt: state.turnTimings?.[turnId]?.completedAt,
    })
  }
}
