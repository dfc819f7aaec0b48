/*
 * Decides whether a plan is due at a given moment, from its schedule, a confirmed event or both,
 * and passes over an occurrence that was already used or has ended.
 */
import { type LocalPlan, type PlanOccurrence, planDayKey, planOccurrence } from '../../../common/plans/index.ts'

export const isActiveAgentPlan = ({ type, status }: LocalPlan) => type === 'agent' && status === 'active'

export function eventOccurrence(key: string, now: number): PlanOccurrence {
  return { date: planDayKey(now), key, scheduledAt: now }
}

/** The occurrence that an active plan should start now, if it hasn't yet. */
export function dueOccurrence(plan: LocalPlan, now: number): PlanOccurrence | undefined {
  const { id, trigger, predicate, eventMatchedAt = '' } = plan
  const isConfirmed = trigger === 'event' && predicate === 'confirmed' && eventMatchedAt
  const occurrence = isConfirmed ? eventOccurrence(`${id}:confirmed:${eventMatchedAt}`, now) : planOccurrence(plan, now)
  if (!occurrence || occurrence.key === plan.lastOccurrenceKey) return undefined
  if (occurrence.endAt !== undefined && now >= occurrence.endAt) return undefined
  // With `both`, the event must not precede the scheduled time: for 09:00, a match at 09:05 counts
  // and one at 08:55 doesn't.
  return trigger !== 'both' || Date.parse(eventMatchedAt) >= occurrence.scheduledAt ? occurrence : undefined
}
