/*
 * Turns date strings into localized text in a short, a full and an exact form, and picks the first
 * readable date out of several. The formatters share one helper, which settles the language and
 * answers '--' for a time that can't be read.
 */
import { formatLocalTime } from '../../../lib/pure/format-local-time.ts'

interface TimeOptions {
  now?: number
  locale?: string
  timeZone?: string
}

const clockTime = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const

function format(time: number, fields: Intl.DateTimeFormatOptions, { locale, timeZone }: TimeOptions = {}): string {
  if (Number.isNaN(time)) return '--'
  const language = locale || document.documentElement.lang || navigator.language || 'zh-CN'
  return formatLocalTime(time, language, { ...fields, timeZone })
}

/** As short as it can be without being mistaken: the time alone today, the year only in another. */
export function formatCollaborationTime(value: string, options: TimeOptions = {}): string {
  const time = Date.parse(value)
  const { now = Date.now() } = options
  if (Number.isNaN(now)) return '--'
  // Compares formatted text, not timestamps, so the day and year are those of the chosen time
  // zone: 23:59 and 00:01 are two minutes apart but on different days.
  const sharesWithNow = (fields: Intl.DateTimeFormatOptions) =>
    format(time, fields, options) === format(now, fields, options)
  if (sharesWithNow({ dateStyle: 'medium' })) return format(time, clockTime, options)
  // An undefined year leaves that field out of the text.
  const year = sharesWithNow({ year: 'numeric' }) ? undefined : 'numeric'
  return format(time, { year, month: 'short', day: 'numeric', ...clockTime }, options)
}

export function formatFullCollaborationTime(value: string): string {
  const date = { year: 'numeric', month: 'long', day: 'numeric' } as const
  return format(Date.parse(value), { ...date, ...clockTime, timeZoneName: 'short' })
}

export function formatExactCollaborationTime(value: string): string {
  const date = { year: 'numeric', month: '2-digit', day: '2-digit' } as const
  return format(Date.parse(value), { ...date, ...clockTime, second: '2-digit' })
}

export function firstValidIso(...values: (string | null | undefined)[]): string {
  const time = values.map(value => Date.parse(value ?? '')).find(parsed => !Number.isNaN(parsed))
  // Compared with undefined because 0, the start of 1970, is a valid time.
  return time === undefined ? '' : new Date(time).toISOString()
}
