/*
 * Holds the permitted values of plan fields and the arithmetic on local days that the rest of the
 * planning code builds on. Days and times stay strings and become a `Date` only for a calculation,
 * in the computer's own zone.
 */
import { cutText } from '../../lib/pure/text/cut-text.ts'

/**
 * `as const` keeps the literals, from which the field types of `LocalPlan` are derived. Adding a
 * value here widens those types too.
 */
export const planTypes = ['human', 'agent'] as const
export const planRepeats = ['once', 'daily', 'workdays', 'weekly'] as const
export const planTriggers = ['time', 'event', 'both'] as const
export const planScheduleModes = ['point', 'window'] as const
export const planPredicates = ['artifact', 'confirmed', 'turn'] as const
export const planResultStatuses = ['success', 'failed', 'partial', 'cancelled', 'missing'] as const
export const planTargetKinds = ['desktop', 'cloud_computer'] as const
export const associationKinds = ['project', 'session', 'local-file', 'cloud-file', 'contact', 'group'] as const
export const associationRoles = ['execution', 'context', 'input', 'watch', 'notification', 'result'] as const

/**
 * Checks the form alone: 2023-02-29 fits, and `parsePlanDate` is what rejects it.
 */
export const planDateShape = /^\d{4}-\d{2}-\d{2}$/
export const planTimeShape = /^\d{2}:\d{2}$/

export function trimmedText(value: unknown, limit: number): string | undefined {
  // Blank text ends up as undefined, the same as a value that isn't a string.
  return (typeof value === 'string' && cutText(value.trim(), limit)) || undefined
}

export function parsePlanDate(value: unknown): string | undefined {
  const day = trimmedText(value, 10)
  // A day that doesn't exist rolls over into the next month.
  return day && planDateShape.test(day) && planDayKey(localInstant(day)) === day ? day : undefined
}

/**
 * Hours need two digits and end at 23, so '9:30' and '24:00' both give undefined.
 */
export function parsePlanTime(value: unknown): string | undefined {
  const time = trimmedText(value, 5)
  return time && /^([01]\d|2[0-3]):[0-5]\d$/.test(time) ? time : undefined
}

/** The local day, as YYYY-MM-DD. */
export function planDayKey(instant: Date | number): string {
  // The local getters matter: `toISOString` would give the UTC day, which can be the one before or
  // after.
  const date = new Date(instant)
  const twoDigits = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

/** Noon stands for the day, because no change of the clocks falls on it. */
export function localInstant(day: string, time = '12:00'): Date {
  // Months count from zero in `Date`, hence the subtraction below.
  const [year = 0, month = 0, date = 0] = day.split('-').map(Number)
  const [hours = 0, minutes = 0] = time.split(':').map(Number)
  return new Date(year, month - 1, date, hours, minutes)
}

/** Whether a plan that starts on `firstDay` comes round on `day`, which isn't before it. */
export function repeatsOnDay(repeat: string, firstDay: string, day: string): boolean {
  const weekdayOf = (key: string) => localInstant(key).getDay()
  switch (repeat) {
    case 'once':
      return day === firstDay
    case 'workdays':
      return weekdayOf(day) !== 0 && weekdayOf(day) !== 6
    case 'weekly':
      return weekdayOf(day) === weekdayOf(firstDay)
    // An unknown repeat comes round on no day.
    default:
      return repeat === 'daily'
  }
}
