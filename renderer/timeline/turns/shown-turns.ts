import {
  type ConversationState,
  type Deliverable,
  type DisplayItem,
  groupTurns,
  isActiveStatus,
  type PlanUpdateRecord,
  type RootTurnSummary,
  type SubAgentSummarySnapshot,
  type ToolSearchRecord,
  type TurnGroup,
  type TurnTiming,
} from '../../../common/conversation/index.ts'
import { mergeSubAgentFileChanges, summaryOfTurn, type TurnWithChanges } from '../changes/sub-agent-changes.ts'

/** A turn with all of the conversation that its block draws, so that the other turns' changes don't touch it. */
export interface ShownTurn extends TurnWithChanges {
  running: boolean
  /** Without the changed and the delivered files, which are told at the turn's end. */
  shownItems: DisplayItem[]
  timing?: TurnTiming
  searches: ToolSearchRecord[]
  // These three only once it is settled.
  plan?: PlanUpdateRecord
  deliverables?: Deliverable[]
  subTasks?: RootTurnSummary
}

interface ShownTurnsOptions {
  hasMoreHistory?: boolean
  summary?: SubAgentSummarySnapshot
  /** Only this many, from the end. */
  latest?: number
  isHidden?: (item: DisplayItem) => boolean
}

export function shownTurns(state: ConversationState, options: ShownTurnsOptions): ShownTurn[] {
  const { hasMoreHistory, summary, latest = Number.POSITIVE_INFINITY, isHidden } = options
  const searches = Map.groupBy(Object.values(state.interactions?.searches ?? {}), ({ turnId }) => turnId)
  return mergeSubAgentFileChanges(groupTurns(state, hasMoreHistory).slice(-latest), summary).map(turn => ({
    ...turn,
    running: isActiveStatus(state.status) && turn.id === state.turnId,
    shownItems: turn.items.filter(item => item.type !== 'fileChange' && !item.deliverables && !isHidden?.(item)),
    timing: state.turnTimings?.[turn.id],
    searches: searches.get(turn.id) ?? [],
    ...(turn.settled && outcomeOf(turn, state, summary)),
  }))
}

function outcomeOf({ id, items }: TurnGroup, state: ConversationState, summary?: SubAgentSummarySnapshot) {
  const subTasks = summaryOfTurn(summary, id)
  return {
    plan: state.interactions?.plans[id],
    deliverables: state.deliverablesPendingTurns?.includes(id) ? undefined : turnDeliverablesOf(items),
    subTasks: subTasks && (subTasks.participants.length > 0 || !subTasks.complete) ? subTasks : undefined,
  }
}

/** A later report replaces an earlier one, also with nothing. */
function turnDeliverablesOf(items: readonly DisplayItem[]): Deliverable[] | undefined {
  return items.findLast(({ deliverables }) => deliverables)?.deliverables
}
