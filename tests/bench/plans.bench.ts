/*
 * Yields the figures of three plan benchmarks in turn, each started once the one before has
 * finished.
 */
import type { Figure } from './measuring/figure.ts'
import { dueToGateway } from './plans/due-to-gateway.ts'
import { fullPage } from './plans/full-page.ts'
import { manyPlans } from './plans/many-plans.ts'

export default async function* (): AsyncIterable<Figure> {
  yield await dueToGateway()
  yield* fullPage()
  yield* manyPlans()
}
