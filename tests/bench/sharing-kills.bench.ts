import { sharesUnderKills } from '../share-kills/share-trial.ts'
import type { Figure } from './measuring/figure.ts'

const kills = 200

export default async function* (): AsyncIterable<Figure> {
  const tally = await sharesUnderKills(kills, 1)
  const moments = Object.entries(tally).map(([moment, count]) => `${count} ${moment}`)
  const value = Object.values(tally).reduce((sum, count) => sum + count, 0)
  yield {
    name: `kills after which all arrived once (${moments.join(', ')})`,
    value,
    unit: '',
    goal: { atLeast: kills },
  }
}
