import { oneOf } from '../../lib/pure/records.ts'
import { type ConversationState, conversationStatuses, isActiveStatus, isFinalStatus } from './conversation-state.ts'
import { type DisplayItem, turnIdOf } from './display-item.ts'

/** What is read of a session that runs on another computer. */
export interface SessionSnapshot
  extends Partial<Pick<ConversationState, 'items' | 'approvals' | 'interactions' | 'contextUsage' | 'turnTimings'>> {
  session_id?: string | null
  turn_id?: string | null
  /** A conversation's status, or `inProgress`. */
  status?: string
}

/** Lets all that reads a local conversation read a remote one. */
export function sessionStateFromSnapshot(snapshot: SessionSnapshot): ConversationState {
  const { interactions, contextUsage, turnTimings } = snapshot
  return {
    workspace: null,
    threadId: snapshot.session_id || null,
    turnId: snapshot.turn_id || null,
    status: statusOf(snapshot),
    items: snapshot.items ?? [],
    approvals: snapshot.approvals ?? [],
    modelReady: true,
    modelLabel: '',
    ...(interactions && { interactions }),
    ...(contextUsage && { contextUsage }),
    ...(turnTimings && { turnTimings }),
  }
}

/** The turn's timing may know of its end before the session's status does. */
export function isTurnRunning(snapshot: SessionSnapshot): boolean {
  const timing = snapshot.turn_id ? snapshot.turnTimings?.[snapshot.turn_id] : undefined
  return isActiveStatus(statusOf(snapshot)) && !isFinalStatus(timing?.status)
}

/**
 * Brings one turn of a loaded page up to date: the given one, else the last that is loaded.
 * Items are appended only where they are known to follow on, so that the page never has a gap.
 */
export function mergeRemoteTurnItems(
  loaded: readonly DisplayItem[],
  live: readonly DisplayItem[],
  turnId?: string | null,
): DisplayItem[] {
  const last = loaded.at(-1)
  const turn = turnId || (last && turnIdOf(last.id))
  const isOfTurn = ({ id }: DisplayItem) => turnIdOf(id) === turn
  const liveOfTurn = live.filter(isOfTurn)
  if (!loaded.some(isOfTurn)) return [...loaded, ...liveOfTurn]

  const liveById = new Map(liveOfTurn.map(item => [item.id, item]))
  const updated = loaded.map(item => liveById.get(item.id) ?? item)
  const loadedIds = new Set(loaded.map(({ id }) => id))
  const overlap = liveOfTurn.findLastIndex(({ id }) => loadedIds.has(id))
  return last && isOfTurn(last) && overlap >= 0 ? [...updated, ...liveOfTurn.slice(overlap + 1)] : updated
}

function statusOf({ status }: SessionSnapshot): ConversationState['status'] {
  return status === 'inProgress' ? 'running' : (oneOf(status, conversationStatuses) ?? 'idle')
}
