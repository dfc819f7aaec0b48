/**
 * Formats durations as hours, minutes and seconds; both formatters round to whole seconds first,
 * and negative values count as zero.
 */
function split(allSeconds: number) {
  const whole = Math.max(0, allSeconds)
  return { hours: Math.floor(whole / 3600), minutes: Math.floor(whole / 60) % 60, seconds: whole % 60 }
}

export function formatElapsed(elapsedMs: number): string {
  const { hours, minutes, seconds } = split(Math.floor(elapsedMs / 1000))
  if (hours > 0) return `${hours} 小时 ${minutes} 分 ${seconds} 秒`
  return minutes > 0 ? `${minutes} 分 ${seconds} 秒` : `${seconds} 秒`
}

export function formatCountdown(deadline: number, now: number): string {
  // Rounding up keeps 1 ms before the deadline at 1 s, not 0.
  const { hours, minutes, seconds } = split(Math.ceil((deadline - now) / 1000))
  return `${hours} h ${minutes} m ${seconds} s`
}
