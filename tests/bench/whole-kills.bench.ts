/*
 * Yields the count that 200 randomly timed interruptions return, with a goal that leaves no room
 * for one failure.
 */
import { interruptAtRandomMoments } from '../whole/random-moments.ts'
import type { Figure } from './measuring/figure.ts'

const moments = 200

export default async function* (): AsyncIterable<Figure> {
  const value = await interruptAtRandomMoments({ moments, sideBySide: 4 })
  const name = 'interruptions at random moments after which everything had happened once'
  yield { name, value, unit: '', goal: { atLeast: moments } }
}
