/** In tokens. */
export interface ContextUsage {
  used: number
  window: number
  stale?: boolean
}

/**
 * Gives undefined for missing, negative, fractional or unsafe counts and for a window of 0. 400 of
 * 300 gives 100 percent, while `used` stays 400.
 */
export function contextUsagePercent(usage: ContextUsage | undefined, stale = false) {
  if (!usage) return undefined
  const { used, window } = usage
  if (!Number.isSafeInteger(used) || used < 0 || !Number.isSafeInteger(window) || window <= 0) return undefined
  return {
    used,
    window,
    percent: Math.min(100, Math.round((used / window) * 100)),
    stale: stale || usage.stale === true,
  }
}
