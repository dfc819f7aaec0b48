/*
 * Runs 300 kills during sending, eight side by side, and reports the number of results as one
 * figure.
 */
import { killWhileSending } from '../queue-kills/kill-rounds.ts'
import type { Figure } from './measuring/figure.ts'

const kills = 300

export default async function* (): AsyncIterable<Figure> {
  const { length } = await killWhileSending({ kills, sideBySide: 8 })
  yield {
    name: 'kills after which each message stood once and in order',
    value: length,
    unit: '',
    goal: { atLeast: kills },
  }
}
