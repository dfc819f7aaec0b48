/*
 * Counts the rules broken over 1,000 random runs, with complaints as one more, and prints each to
 * stderr before the figure.
 */
import { randomRuns } from '../books/random-runs.ts'
import type { Figure } from './measuring/figure.ts'

export default async function* (): AsyncIterable<Figure> {
  const { broken, complaints, kills } = await randomRuns(1000, Date.now())
  if (complaints) broken.push(complaints)
  for (const rule of broken) console.error(rule)
  yield {
    name: `rules broken in 1,000 random runs with ${kills} kills`,
    value: broken.length,
    unit: '',
    goal: { atMost: 0 },
  }
}
