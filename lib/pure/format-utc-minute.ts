import { parseUtcTime } from './clock.ts'

const fields = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
} as const

/** Made at the first use: it takes long, and a list formats hundreds of times. */
let format: Intl.DateTimeFormat | undefined

/** A service's time to the minute, on the user's own clock. `fallback` stands for a text that is no time. */
export function formatUtcMinute(text: string, fallback: string): string {
  const time = parseUtcTime(text)
  format ??= new Intl.DateTimeFormat('zh-CN', fields)
  return Number.isNaN(time) ? fallback : format.format(time)
}
