import { killDuringPlanRuns } from '../plan-kills/plan-kill-trial.ts'
import type { Figure } from './figure.ts'
import { dueToGateway } from './plans/due-to-gateway.ts'
import { fullPage } from './plans/full-page.ts'
import { manyPlans } from './plans/many-plans.ts'

const kills = 200

export default async function* (): AsyncIterable<Figure> {
  yield await dueToGateway()
  yield* fullPage()
  yield* manyPlans()
  const { length } = await killDuringPlanRuns({ kills, sideBySide: 4 })
  yield {
    name: 'kills after which no task stood twice and no run stayed open',
    value: length,
    unit: '',
    goal: { atLeast: kills },
  }
}
