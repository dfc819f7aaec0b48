export const batchSize = 64
const fullWaitSeconds = 20
const firstBackOffMs = 2000
const longestBackOffMs = 60_000

/** More avatars than one request takes are watched in turns, each so short that no lease runs out between two. */
export function nextTurn(
  paths: string[],
  offset: number,
): { batch: string[]; waitSeconds: number; nextOffset: number } {
  const start = offset % paths.length
  const turns = Math.ceil(paths.length / batchSize)
  return {
    batch: [...paths.slice(start), ...paths.slice(0, start)].slice(0, batchSize),
    waitSeconds: turns === 1 ? fullWaitSeconds : Math.max(0, Math.floor(fullWaitSeconds / turns) - 1),
    nextOffset: (start + batchSize) % paths.length,
  }
}

export function backOffMs(earlierFailures: number, random: number): number {
  return Math.min(longestBackOffMs, firstBackOffMs * 2 ** earlierFailures) * (0.9 + random / 5)
}
