/*
 * Applies the runtime's notifications for the current thread to the shared conversation state and
 * tells listeners what changed. `notification` first drops what belongs to another thread or would
 * reopen a finished turn. Text deltas then take a short path of their own, while other messages go
 * through `apply`, whose result decides whether `publish` runs. State is updated synchronously, in
 * order of arrival; pictures and user media follow later and must not overwrite newer state. The
 * life of the turn itself is left to `TurnProgress`.
 */
import { type DisplayItem, isFinalStatus } from '../../../../common/conversation/index.ts'
import type { Notifications, RuntimeItem, RuntimeNotification } from '../../../../common/runtime/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { planUpdateInteraction } from '../../display/plan-update.ts'
import { mergeToolSearch, toolSearchInteraction } from '../../display/tool-search.ts'
import { contextUsageOf } from './context-usage.ts'
import { reportToolCall } from './outcome-reports.ts'
import {
  afterDelta,
  afterPatchUpdate,
  type Delta,
  findItem,
  isDelta,
  isOutdatedItem,
  withItem,
  withStreamedReasoning,
} from './reduce-items.ts'
import { TurnProgress, type TurnProgressDependencies } from './turn-progress.ts'

/** Folds the runtime's notifications about one thread into the conversation's state. */
export class NotificationReader {
  readonly turns: TurnProgress

  constructor(private readonly dependencies: TurnProgressDependencies) {
    this.turns = new TurnProgress(dependencies)
  }

  notification(message: RuntimeNotification): void {
    const { context } = this.dependencies
    const { threadId, turnId, turn } = fieldsOf(message.params)
    if (threadId !== context.state.threadId) return
    const isOpening = isDelta(message) || message.method === 'turn/started' || message.method === 'item/started'
    // A late start or delta would make a finished turn look alive again. Completions pass, since
    // they may carry the final form of an item. `turn/started` may have no `turnId` beside its
    // turn, so the turn's own id is the fallback.
    if (isOpening && this.turns.isFinished(String(turnId ?? fieldsOf(turn).id))) return
    if (isDelta(message)) this.appendDelta(message)
    else if (this.apply(message)) this.publish(message)
  }

  /** `changed` goes through the whole conversation, which a long one can't afford for each step of the agent. */
  private publish(message: RuntimeNotification): void {
    const { context } = this.dependencies
    // Progress gets the cheap event. Anything that may touch the status, messages or questions
    // needs the full `changed`.
    if (isMereProgress(message)) context.events.emit('change')
    else context.changed()
  }

  /** The most frequent message by far. It only lengthens a text, so nothing else needs looking at. */
  private appendDelta(message: Delta): void {
    const { state, events } = this.dependencies.context
    const id = `${message.params.turnId ?? state.turnId}:${message.params.itemId}`
    state.items = withItem(state.items, afterDelta(findItem(state.items, id), id, message))
    events.emit('change')
  }

  /** Returns whether the state has changed. */
  private apply({ method, params }: RuntimeNotification): boolean {
    const { state } = this.dependencies.context
    switch (method) {
      case 'turn/started':
        return this.turns.started(params.turn)
      case 'turn/completed':
        return this.turns.completed(params.threadId, params.turn)
      case 'error':
        return this.turns.failed(params)
      case 'item/started':
      case 'item/completed':
        return this.takeItem(params, method === 'item/started')
      case 'item/fileChange/patchUpdated':
        return this.updatePatch(params)
      case 'turn/plan/updated':
        return this.updatePlan(params)
      case 'rawResponseItem/completed':
        return this.updateSearch(params)
      case 'serverRequest/resolved':
        return this.withdrawRequest(params)
      case 'thread/tokenUsage/updated':
        state.contextUsage = contextUsageOf(params.tokenUsage)
        return true
      default:
        return false
    }
  }

  private takeItem(params: Notifications['item/started'], isStart: boolean): boolean {
    const { context, projection } = this.dependencies
    const { state, approvals } = context
    const { threadId, item } = params
    const turnId = params.turnId ?? state.turnId
    const id = `${turnId}:${item.id}`
    // Browser calls are tracked before the check for outdated items, so that the end of a call is
    // passed on even when its item is no longer shown.
    if (item.type === 'mcpToolCall' && item.server === 'vrd_browser') {
      if (isStart) approvals.taskBrowser.callStarted(id, item.tool, item.arguments)
      else approvals.taskBrowser.callEnded(id)
    }
    // Also before that check: a completed call is reported even if it comes too late for the
    // timeline.
    if (!isStart) reportToolCall(context, { conversation_id: threadId, turn_id: turnId }, item)

    const previous = findItem(state.items, id)
    if (isOutdatedItem(item, { isStart, isOfCurrentTurn: turnId === state.turnId, previous })) return false
    // The id must carry its turn before projection, because deadlines, pictures and later lookups
    // all use the full id. A missing status follows from the kind of message.
    const named = { ...item, id, status: item.status ?? (isStart ? 'inProgress' : 'completed') }
    // The projection knows only the new item, so reasoning that was streamed earlier is carried
    // over from the previous one.
    const shown = withStreamedReasoning(projection.project(named, isStart), previous)
    state.items = withItem(state.items, shown)
    const media =
      item.type === 'userMessage' ? this.addUserMedia(item, shown) : projection.pictures.capture(item, shown)
    // Not awaited, so the next notification isn't held up by files. The error is caught here
    // because no caller sees this promise.
    media.catch(error => context.diagnostic(error))
    return true
  }

  private async addUserMedia({ content }: RuntimeItem<'userMessage'>, shown: DisplayItem): Promise<void> {
    const { context, projection } = this.dependencies
    // Taken before the wait, so that it can tell afterwards whether the result still belongs here.
    const fence = context.scope()
    const media = await projection.loadUserMedia(shown, content)
    // Looked up again, since the item may have been replaced during loading. Merging into `shown`
    // would bring back the older version.
    const current = findItem(context.state.items, shown.id)
    if (!fence.holds || !current || Object.keys(media).length === 0) return
    context.state.items = withItem(context.state.items, { ...current, ...media })
    context.changed()
  }

  private updatePatch({ turnId, itemId, changes }: Notifications['item/fileChange/patchUpdated']): boolean {
    const { state } = this.dependencies.context
    const id = `${turnId}:${itemId}`
    // A patch of another turn, or one that is already over, gives no item; the method then returns
    // false and nothing is published.
    const item = turnId === state.turnId && afterPatchUpdate(findItem(state.items, id), id, changes)
    if (item) state.items = withItem(state.items, item)
    return Boolean(item)
  }

  private updatePlan(params: Notifications['turn/plan/updated']): boolean {
    if (typeof params.turnId !== 'string') return false
    // The turn's id is the key, so a newer plan replaces the older one of the same turn.
    return this.keep(this.dependencies.context.interactions.plans, params.turnId, planUpdateInteraction(params))
  }

  private updateSearch({ turnId, item }: Notifications['rawResponseItem/completed']): boolean {
    const { context } = this.dependencies
    const search = typeof turnId === 'string' && toolSearchInteraction(item, turnId, newId())
    if (!search) return false
    // A search reported as started after its turn has ended is kept as `unconfirmed`, or it would
    // seem to run on.
    const isTooLate = search.status === 'started' && isFinalStatus(context.state.turnTimings?.[turnId]?.status)
    const { searches } = context.interactions
    const next = isTooLate ? { ...search, status: 'unconfirmed' as const } : search
    return this.keep(searches, search.id, mergeToolSearch(searches[search.id], next))
  }

  private keep<Entry>(interactions: Record<string, Entry>, key: string, entry: Entry): boolean {
    // Compares the serialised entries. An equal one causes neither an event nor a change, so
    // repeated updates aren't saved again.
    if (JSON.stringify(interactions[key]) === JSON.stringify(entry)) return false
    interactions[key] = entry
    this.dependencies.context.events.emit('interactions')
    return true
  }

  private withdrawRequest({ requestId }: Notifications['serverRequest/resolved']): boolean {
    const { state, pending, client } = this.dependencies.context
    // The pending entry, the client's request and the visible approval go together. If one stayed,
    // the user could be offered a decision that no longer has a request behind it.
    pending.delete(requestId)
    client?.forgetRequest(requestId)
    state.approvals = state.approvals.filter(({ id }) => id !== requestId)
    return true
  }
}

/** Whether the message can touch neither the status nor the user's messages, questions and answers. */
function isMereProgress({ method, params }: RuntimeNotification): boolean {
  if (method !== 'item/started' && method !== 'item/completed') {
    return ['thread/tokenUsage/updated', 'item/fileChange/patchUpdated', 'turn/plan/updated'].includes(method)
  }
  const { item } = params
  // User messages, dynamic tool calls and items with `questions` can alter more than progress, so
  // they take the full path.
  return item.type !== 'userMessage' && item.type !== 'dynamicToolCall' && !('questions' in item)
}
