/*
 * Yields the figures of two benchmarks, the second starting once the first is through.
 */
import { withManySessions } from './agent/many-sessions.ts'
import { inRunningApplication } from './agent/running-application.ts'
import type { Figure } from './measuring/figure.ts'

export default async function* (): AsyncIterable<Figure> {
  yield* inRunningApplication()
  yield* withManySessions()
}
