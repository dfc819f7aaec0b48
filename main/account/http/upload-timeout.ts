const slowestBytesPerMs = 128

/** At least `leastMs`, and more for what a line of one Mbit/s couldn't send in that: no sign tells how far it has got. */
export function uploadTimeoutMs(sizeBytes: number, leastMs: number): number {
  return Math.max(leastMs, Math.ceil(sizeBytes / slowestBytesPerMs))
}
