/*
 * Turns the runtime's messages about a turn into conversation state, events and reports. A start
 * claims state.turnId, errors are shown against that turn, and the end settles the state and
 * clears the id, so one turn is current at a time. The set of announced ends is shared: the end of
 * a turn fills it, a repeated end is recognised by it, and reopening takes the id out so that a
 * recovered turn can end once more.
 */
import { type FinalStatus, isFinalStatus, turnIdOf } from '../../../../common/conversation/index.ts'
import type { Notifications, RuntimeTurn, TurnError } from '../../../../common/runtime/index.ts'
import { dropOldest } from '../../../../lib/pure/ring.ts'
import { isDeliverablesCall, reconcileDeliverables } from '../../reconciliation/index.ts'
import type { ConnectionContext } from '../context.ts'
import type { ItemProjection } from '../item-projection.ts'
import type { ModelRoute } from '../runtime/model-route.ts'
import type { ConnectionHost } from '../tool-host.ts'
import { reportTurn } from './outcome-reports.ts'
import { withReasoningClosed } from './reduce-items.ts'
import { placeOf, type ReadTurnError, readTurnError } from './turn-error.ts'

export interface TurnProgressDependencies {
  context: ConnectionContext
  projection: ItemProjection
  route: ModelRoute
  toolHost: ConnectionHost
}

/**
 * Limit handed to dropOldest for the announced ends. An id that has dropped out can still count as
 * finished through its entry in turnTimings.
 */
const rememberedTurns = 256

/**
 * Seconds with a fraction, not milliseconds: 1500 ms gives 1.5. It stands in where the runtime
 * sends no time of its own.
 */
const nowInSeconds = () => Date.now() / 1000

/** Follows the start, the errors and the end of turns. Each of the three returns whether it has changed the state. */
export class TurnProgress {
  /**
   * Ids of turns whose end has been announced. A Set keeps the order of insertion, so the oldest
   * come first.
   */
  private readonly terminalNotifications = new Set<string>()

  constructor(private readonly dependencies: TurnProgressDependencies) {}

  /**
   * Either source is enough. The timings count only with both a completion time and a final
   * status, so a reopened turn is unfinished again.
   */
  isFinished(turnId: string): boolean {
    const timing = this.dependencies.context.state.turnTimings?.[turnId]
    return this.terminalNotifications.has(turnId) || (timing?.completedAt !== undefined && isFinalStatus(timing.status))
  }

  /** A recovery goes on under the id of a turn that had ended. Returns the way back, for one that is refused. */
  reopen(turnId: string): () => void {
    const { state } = this.dependencies.context
    // delete tells whether the id was there, and the way back needs that to restore exactly what
    // was removed.
    const hadEnded = this.terminalNotifications.delete(turnId)
    const before = state.turnTimings?.[turnId]
    // Leaves completedAt out, which makes isFinished false. The object also serves as a marker:
    // the way back compares by reference, so any newer record for the turn, even an equal one,
    // cancels the undo.
    const reopened = { startedAt: before?.startedAt, status: 'inProgress' as const }
    state.turnTimings = { ...state.turnTimings, [turnId]: reopened }
    return () => {
      // The runtime has spoken of the turn since, and that is the newer word.
      if (state.turnTimings?.[turnId] !== reopened) return
      if (hadEnded) this.terminalNotifications.add(turnId)
      if (before) state.turnTimings = { ...state.turnTimings, [turnId]: before }
    }
  }

  started(turn: RuntimeTurn): boolean {
    const { context } = this.dependencies
    const { state } = context
    // A turn that is being stopped still holds its place, so the start of another is refused until
    // its end has arrived.
    const isAnotherRunning = state.turnId && state.turnId !== turn.id && ['running', 'stopping'].includes(state.status)
    if (isAnotherRunning || this.isEcho(turn.id)) return false
    context.events.emit('execution-status', { kind: 'started', turnId: turn.id, requestId: context.executionRequestId })
    context.errors.forgetFailure()
    context.rememberTurn({ ...turn, startedAt: turn.startedAt ?? nowInSeconds() })
    state.error = undefined
    state.turnId = turn.id
    // A stop may be asked for before the start is reported. Setting 'running' regardless would
    // lose that request.
    if (state.status !== 'stopping') state.status = 'running'
    return true
  }

  failed({ turnId, error, willRetry }: Notifications['error']): boolean {
    const { state, errors } = this.dependencies.context
    // An error without a turn id is taken to concern the current turn.
    if (turnId && turnId !== state.turnId) return false
    const { isTransient, ...read } = this.read(error ?? {})
    state.modelFailure = read.gateway
    // Both conditions are needed to stay quiet. An error that will be retried but is not transient
    // is still shown.
    if (willRetry && isTransient) return false
    // An empty message gets the fallback too, which ?? would let through.
    const message = read.message || 'Virelo 执行出现错误。'
    errors.show(state, { ...read, ...placeOf(read, 'execute'), message, turnId: state.turnId })
    return true
  }

  completed(threadId: string, turn: RuntimeTurn): boolean {
    const { context, projection } = this.dependencies
    const { state, events } = context
    // Read before announceEnd adds the id. Read afterwards, every end would look repeated and the
    // deliverables would never be confirmed.
    const isRepeat = this.terminalNotifications.has(turn.id)
    // With a current turn only its own id counts, even if its end was announced before; that
    // repeat settles the state but is not announced again. Without one, repeats and echoes are
    // dropped: an end of 't1' is refused while 't2' is current, and also when nothing is current
    // and 't1' was announced.
    if (state.turnId ? state.turnId !== turn.id : isRepeat || this.isEcho(turn.id)) return false

    context.browserCalls.retire()
    this.giveUpSearches(turn.id)
    const { status, error } = this.outcomeOf(threadId, turn)
    if (!isRepeat) this.announceEnd(threadId, turn.id, status, error)
    context.dependencies.cloudDriveAdapter?.releaseRun(turn.id)
    context.rememberTurn({ ...turn, status, completedAt: turn.completedAt ?? nowInSeconds() })
    // Read back after rememberTurn, so the event carries the time that the state holds for the
    // turn.
    const endedAt = state.turnTimings?.[turn.id]?.completedAt
    events.emit('execution-status', { kind: 'terminal', turnId: turn.id, status, endedAt })

    state.status = status
    state.turnId = null
    // Cleared before the new outcome is shown, so an end without an error message leaves no old
    // error behind.
    state.error = undefined
    state.modelFailure = error?.gateway
    if (error?.message) context.errors.show(state, { ...error, ...placeOf(error, 'complete'), turnId: turn.id })
    state.items = withReasoningClosed(state.items, turn.id, status)
    projection.forgetWaits(turn.id)
    context.forgetRequests()
    if (!isRepeat) this.confirmDeliverables(turn.id)
    return true
  }

  /** While a new turn is starting, a message about a turn that is known already is about an earlier one. */
  private isEcho(turnId: string): boolean {
    const { status, turnTimings } = this.dependencies.context.state
    return status === 'starting' && turnTimings?.[turnId] !== undefined
  }

  private read(error: TurnError): ReadTurnError {
    // The gateway is looked up when the detail is asked for, because the route can replace or drop
    // it. Without one there is no detail.
    return readTurnError(error, failure => this.dependencies.route.gateway?.failureDetail(failure))
  }

  private outcomeOf(threadId: string, turn: RuntimeTurn): { status: FinalStatus; error?: ReadTurnError } {
    // A failure already on record for the turn outweighs the runtime's word: the turn counts as
    // failed even if it is reported as completed.
    const own = this.dependencies.context.errors.findFailure(threadId, turn.id)
    if (own) return { status: 'failed', error: { ...own, code: own.code ?? 'TURN_FAILED', isTransient: false } }
    // A status that is not final cannot describe an end, so it becomes 'failed'.
    return {
      status: isFinalStatus(turn.status) ? turn.status : 'failed',
      error: turn.error ? this.read(turn.error) : undefined,
    }
  }

  private giveUpSearches(turnId: string): void {
    const { state, events } = this.dependencies.context
    const searches = state.interactions?.searches ?? {}
    // Object.values makes its own array, so entries can be replaced during the loop. Searches of
    // other turns, and those past 'started', stay as they are.
    for (const search of Object.values(searches)) {
      if (search.turnId === turnId && search.status === 'started')
        searches[search.id] = { ...search, status: 'unconfirmed' }
    }
    events.emit('interactions', true)
  }

  private announceEnd(threadId: string, turnId: string, status: FinalStatus, error?: ReadTurnError): void {
    const { context } = this.dependencies
    const { terminalNotifications: ended } = this
    // Not awaited, so a slow browser does not hold up the end of the turn; a rejection goes to the
    // diagnostics.
    context.dependencies.browserAdapter
      ?.endTurn?.(threadId, threadId, turnId, status)
      .catch(cause => context.diagnostic(cause))
    // add returns the set itself, so this line both records the id and trims the oldest.
    dropOldest(ended.add(turnId), rememberedTurns)
    reportTurn(context, { conversation_id: threadId, turn_id: turnId }, status, error)
  }

  private confirmDeliverables(turnId: string): void {
    const { context, toolHost } = this.dependencies
    const { state } = context
    // Item ids lead back to their turn, so a deliverables call from an earlier turn does not
    // trigger the work for this one.
    if (!state.items.some(item => isDeliverablesCall(item) && turnIdOf(item.id) === turnId)) return
    // The Set keeps an id from being listed twice: ['a'] and 'a' give ['a']. The entry is made
    // before the reconciliation starts, which runs on unawaited.
    state.deliverablesPendingTurns = [...new Set([...(state.deliverablesPendingTurns ?? []), turnId])]
    void reconcileDeliverables(toolHost, turnId)
  }
}
