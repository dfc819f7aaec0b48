/*
 * Runs 200 kills against each of two kinds of operation, one kind after the other, and yields the
 * number of outcomes with a tally of them in the figure's name.
 */
import { killDuringOperations } from '../cloud-computers/kill-trial.ts'
import { killDuringPhoneOperations } from '../phone-kills/phone-kill-trial.ts'
import type { Figure } from './measuring/figure.ts'

const kills = 200
const trials = [
  ["the phone's operation", killDuringPhoneOperations],
  ['a cloud operation', killDuringOperations],
] as const

export default async function* (): AsyncIterable<Figure> {
  for (const [what, kill] of trials) {
    const outcomes = await kill({ kills, sideBySide: 4 })
    const counts = new Map<string, number>()
    for (const outcome of outcomes) counts.set(outcome, (counts.get(outcome) ?? 0) + 1)
    // Two outcomes `a` and one `b` read `1 b; 2 a`, since the sort goes by the text, which begins
    // with the count.
    const parts = Array.from(counts, ([outcome, count]) => `${count} ${outcome}`)
      .sort()
      .join('; ')
    const name = `kills after which ${what} had the effect that its receipt told (${parts})`
    yield { name, value: outcomes.length, unit: '', goal: { atLeast: kills } }
  }
}
