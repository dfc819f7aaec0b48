import { Temporal } from 'temporal-polyfill'
import { minuteMs } from '../../store/durations.ts'
import type { Schedule } from './plan-config.ts'

/** The first time of the schedule that isn't before `fromMs`. */
export function firstDueFrom(schedule: Schedule, fromMs: number): number | undefined {
  const { trigger, mode, start_date, local_time, time_zone, repeat } = schedule
  if (trigger === 'event' || !start_date || !local_time) return undefined
  const startAt = instantOf(start_date, local_time, time_zone)
  if (mode === 'window') return firstInWindow(schedule, startAt, fromMs)
  if (repeat === 'once') return startAt >= fromMs ? startAt : undefined

  const firstDay = Temporal.PlainDate.from(start_date)
  // The day before counts too: a time that the clocks skip late in the evening moves into the next day.
  const dayBefore = Temporal.Instant.fromEpochMilliseconds(fromMs)
    .toZonedDateTimeISO(time_zone)
    .toPlainDate()
    .subtract({ days: 1 })
  for (let day = startAt >= fromMs ? firstDay : dayBefore; ; day = day.add({ days: 1 })) {
    const isOn = repeat === 'daily' || (repeat === 'weekly' ? day.dayOfWeek === firstDay.dayOfWeek : day.dayOfWeek <= 5)
    const at = isOn ? instantOf(day.toString(), local_time, time_zone) : Number.NaN
    if (at >= Math.max(fromMs, startAt)) return at
  }
}

/** Of a schedule that has just one time, however long ago. */
export function onlyTimeOf(schedule: Schedule): number | undefined {
  return schedule.mode === 'point' && schedule.repeat === 'once' ? firstDueFrom(schedule, -Infinity) : undefined
}

/** Whether its zone and its days exist. */
export function isOnCalendar({ start_date, end_date, time_zone }: Schedule): boolean {
  try {
    for (const day of [start_date, end_date]) instantOf(day ?? '2000-01-01', '12:00', time_zone)
    return true
  } catch {
    return false
  }
}

/** Nothing unless all four of its dates and times are there. */
export function windowOf(schedule: Schedule): { startAt: number; endAt: number } | undefined {
  const { start_date, local_time, end_date, end_time, time_zone } = schedule
  if (!start_date || !local_time || !end_date || !end_time) return undefined
  return { startAt: instantOf(start_date, local_time, time_zone), endAt: instantOf(end_date, end_time, time_zone) }
}

function firstInWindow(schedule: Schedule, startAt: number, fromMs: number): number | undefined {
  const stepMs = schedule.interval_minutes * minuteMs
  const at = startAt + Math.max(0, Math.ceil((fromMs - startAt) / stepMs)) * stepMs
  return at < (windowOf(schedule)?.endAt ?? startAt) ? at : undefined
}

/** A time that the clocks skip moves on by the gap; of one that they repeat, the first counts. */
function instantOf(day: string, time: string, timeZone: string): number {
  return Temporal.PlainDateTime.from(`${day}T${time}`).toZonedDateTime(timeZone).epochMilliseconds
}
