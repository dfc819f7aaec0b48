/*
 * Measures the phone first and the cloud after it, and passes each group on once it is complete.
 */
import type { Figure } from './measuring/figure.ts'
import { cloudFigures } from './remote/cloud.ts'
import { phoneFigures } from './remote/phone.ts'

export default async function* bench(): AsyncIterable<Figure> {
  yield* await phoneFigures()
  yield* await cloudFigures()
}
