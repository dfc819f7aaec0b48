/**
 * A measured value with the limit it is held to; the helpers below take and condense the samples.
 */
export interface Figure {
  name: string
  value: number
  unit: string
  goal: { atMost: number } | { atLeast: number }
}

/** What `tests/bench/<name>.bench.ts` exports by default. */
export type Bench = () => AsyncIterable<Figure>

export function median(samples: readonly number[]): number {
  // Of 4, 1, 3, 2 this gives 3, the upper middle one.
  return samples.toSorted((a, b) => a - b)[samples.length >> 1] ?? Number.NaN
}

export async function durationMs(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
