/*
 * Works out which days a calendar view shows, which of them a cloud plan falls on, and how a
 * moment is worded. Days travel as YYYY-MM-DD keys, so they can be compared as strings.
 */
import { formatLocalTime } from '../../lib/pure/format-local-time.ts'
import type { CloudPlan } from './cloud-records.ts'
import { localInstant, planDayKey, repeatsOnDay } from './plan-values.ts'

export type CalendarView = 'day' | 'week' | 'month'

/**
 * Six full weeks hold any month: at worst 6 leading days and 31 of its own, 37 in all.
 */
const dayCounts: Record<CalendarView, number> = { day: 1, week: 7, month: 42 }

export function planTimeLabel(seconds: number | null | undefined): string {
  // Zero, null and undefined all become NaN, and so read as unscheduled.
  const time = (seconds || Number.NaN) * 1000
  if (Number.isNaN(new Date(time).getTime())) return '未安排'
  return formatLocalTime(time, 'zh-CN', { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })
}

/** The days of the view that holds `day`. Weeks begin on Monday. */
export function calendarDays(day: string, view: CalendarView): string[] {
  const first = localInstant(day)
  if (view === 'month') first.setDate(1)
  // Must follow the step to the 1st. Sunday (0) goes back 6 days, Monday (1) none.
  if (view !== 'day') first.setDate(first.getDate() - ((first.getDay() + 6) % 7))
  return Array.from({ length: dayCounts[view] }, (_, index) =>
    planDayKey(new Date(first.getFullYear(), first.getMonth(), first.getDate() + index, 12)),
  )
}

/** The plan's dates are taken as local ones, whatever its zone. */
export function planFallsOnDay({ config: { schedule } }: Pick<CloudPlan, 'config'>, day: string): boolean {
  if (!schedule.start_date || schedule.trigger === 'event' || day < schedule.start_date) return false
  // Without an end date the window falls on no day.
  if (schedule.mode === 'window') return day <= (schedule.end_date ?? '')
  return repeatsOnDay(schedule.repeat, schedule.start_date, day)
}
