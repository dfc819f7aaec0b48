/*
 * Adds up the direct and group messages of one chat under faults; the goal of at least one makes
 * an empty trial miss it.
 */
import { chatUnderFaults } from '../messenger-kills/chat-trial.ts'
import type { Figure } from './measuring/figure.ts'

export default async function* (): AsyncIterable<Figure> {
  const { direct, group, kills, lostAnswers, outages } = await chatUnderFaults(10 * 60_000, 2)
  const name = `messages that stand once in both windows, after ${kills} kills, ${lostAnswers} lost answers and ${outages} outages`
  yield { name, value: direct + group, unit: '', goal: { atLeast: 1 } }
}
