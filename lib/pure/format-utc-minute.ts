import { parseUtcTime } from './clock.ts'
import { formatLocalTime } from './format-local-time.ts'

const fields = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
} as const

/** A service's time to the minute, on the user's own clock. `fallback` stands for a text that is no time. */
export function formatUtcMinute(text: string, fallback: string): string {
  const time = parseUtcTime(text)
  return Number.isNaN(time) ? fallback : formatLocalTime(time, 'zh-CN', fields)
}
