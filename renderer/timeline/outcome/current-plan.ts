import {
  type ConversationState,
  isActiveStatus,
  type PlanUpdateRecord,
  turnIdOf,
} from '../../../common/conversation/index.ts'

/** The running turn's plan, or the one that an interrupted turn before it left unfinished. */
export function currentPlanOf(state: ConversationState): PlanUpdateRecord | undefined {
  const { status, turnId, turnTimings } = state
  const plans = state.interactions?.plans ?? {}
  if (!isActiveStatus(status)) return undefined
  if (turnId && plans[turnId]) return plans[turnId]

  const order = turnOrder(state)
  const earlier = turnId && order.includes(turnId) ? order.slice(0, order.indexOf(turnId)) : order
  const deciding = earlier.findLast(id => plans[id] || turnTimings?.[id]?.status === 'completed')
  const plan = deciding === undefined ? undefined : plans[deciding]
  return plan?.plan.some(step => step.status !== 'completed') ? plan : undefined
}

/** A turn that has left no item is placed by the time at which it started. */
function turnOrder({ items, turnTimings = {} }: ConversationState): string[] {
  const withItems = new Set(items.map(({ id }) => turnIdOf(id)))
  const order = [...withItems]
  for (const [id, { startedAt = Infinity }] of Object.entries(turnTimings)) {
    if (withItems.has(id)) continue
    const later = order.findIndex(other => (turnTimings[other]?.startedAt ?? -Infinity) > startedAt)
    order.splice(later < 0 ? order.length : later, 0, id)
  }
  return order
}
