/*
 * Puts shares through 200 kills, four side by side, and yields the number of outcomes, with a
 * tally of each kind in the figure's name.
 */
import { sharesUnderKills } from '../share-kills/share-trial.ts'
import type { Figure } from './measuring/figure.ts'

const kills = 200

export default async function* (): AsyncIterable<Figure> {
  const outcomes = await sharesUnderKills({ kills, sideBySide: 4 })
  const moments = [...new Set(outcomes)].map(it => `${outcomes.filter(other => other === it).length} ${it}`)
  yield {
    name: `kills after which all arrived once (${moments.join(', ')})`,
    value: outcomes.length,
    unit: '',
    goal: { atLeast: kills },
  }
}
