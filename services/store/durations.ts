export const SECOND_MS = 1000
export const MINUTE_MS = 60 * SECOND_MS
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

export function isoTime(ms: number): string {
  return new Date(ms).toISOString()
}

/** What is left of a span that ends then. Nothing, once the clock has been set back past its start. */
export function timeLeftMs(endsAt: number, lengthMs: number, now: number): number {
  const leftMs = endsAt - now
  return leftMs > 0 && leftMs <= lengthMs ? leftMs : 0
}

export function wholeSeconds(ms: number): number {
  return Math.ceil(ms / SECOND_MS)
}
