/*
 * Adds up kills during migrations, seed after seed, until 100 are reached, then runs 200 kills
 * during plan runs in one batch, and yields one figure for each.
 */
import { killDuringMigration } from '../plan-kills/migration-kill-trial.ts'
import { killDuringPlanRuns } from '../plan-kills/plan-kill-trial.ts'
import type { Figure } from './measuring/figure.ts'

const killsOfMigrations = 100
const killsOfRuns = 200

export default async function* (): AsyncIterable<Figure> {
  let kills = 0
  // The sum of what the trials return ends the loop, not the seed.
  for (let seed = 1; kills < killsOfMigrations; seed++) kills += await killDuringMigration(seed)
  yield {
    name: 'kills after which each old plan had arrived once, paused',
    value: kills,
    unit: '',
    goal: { atLeast: killsOfMigrations },
  }
  const { length } = await killDuringPlanRuns({ kills: killsOfRuns, sideBySide: 4 })
  yield {
    name: 'kills after which no task stood twice and no run stayed open',
    value: length,
    unit: '',
    goal: { atLeast: killsOfRuns },
  }
}
