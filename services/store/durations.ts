export const secondMs = 1000
export const minuteMs = 60 * secondMs
export const hourMs = 60 * minuteMs
export const dayMs = 24 * hourMs

export function isoTime(ms: number): string {
  return new Date(ms).toISOString()
}

/** What is left of a span that ends then. Nothing, once the clock has been set back past its start. */
export function timeLeftMs(endsAt: number, lengthMs: number, now: number): number {
  const leftMs = endsAt - now
  return leftMs > 0 && leftMs <= lengthMs ? leftMs : 0
}

export function wholeSeconds(ms: number): number {
  return Math.ceil(ms / secondMs)
}
