import type { LocalPlan } from './local-plan.ts'
import { localInstant, planDayKey, repeatsOnDay } from './plan-values.ts'

const pointPlanGraceMs = 900_000
const windowMs = ({ duration }: LocalPlan) => Math.max(1, duration) * 60_000

export interface PlanOccurrence {
  date: string
  key: string
  scheduledAt: number
  /** Of a window. */
  endAt?: number
}

/**
 * Only today is examined, so what was missed on an earlier day is never made up. A window yields its occurrence
 * for the rest of the day, which is how the scheduler sees that it has ended.
 */
export function planOccurrence(plan: LocalPlan, now: number): PlanOccurrence | null {
  if (plan.trigger === 'event' || !plan.date || !plan.time) return null
  const date = planDayKey(now)
  if (date < plan.date || !repeatsOnDay(plan.repeat, plan.date, date)) return null
  const scheduledAt = localInstant(date, plan.time).getTime()
  if (now < scheduledAt) return null
  const occurrence = { date, key: `${plan.id}:${date}:${plan.time}`, scheduledAt }
  if (plan.scheduleMode === 'window') return { ...occurrence, endAt: scheduledAt + windowMs(plan) }
  return now - scheduledAt > pointPlanGraceMs ? null : occurrence
}

/** Whether its only time has gone by, so that it would stand as active and never run. */
export function hasMissedItsTime(plan: LocalPlan, now: number): boolean {
  const { trigger, repeat, date, time, scheduleMode } = plan
  if (trigger === 'event' || repeat !== 'once' || !date || !time) return false
  return now > localInstant(date, time).getTime() + (scheduleMode === 'window' ? windowMs(plan) : pointPlanGraceMs)
}
