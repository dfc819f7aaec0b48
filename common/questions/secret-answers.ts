/*
 * Blanks secret answers in a deep copy, so the caller's records keep theirs. An answer becomes an
 * empty string instead of being removed, because answers match their questions by position.
 */
import type { QuestionInteractions } from './async-answers.ts'

/** The copy that may leave this computer. */
export function maskSecretHitlAnswers<Interactions extends QuestionInteractions>(
  interactions: Interactions | undefined,
): Interactions | undefined {
  // Cloning undefined gives undefined, and both loops then run over nothing.
  const copy = structuredClone(interactions)
  for (const record of Object.values(copy?.hitl ?? {})) {
    record.answers = record.answers.map((answer, index) => (record.input.questions[index]?.secret ? '' : answer))
  }
  for (const record of Object.values(copy?.answers ?? {})) {
    record.answers = record.answers.map((answer, index) => (record.secretAt?.includes(index) ? '' : answer))
  }
  return copy
}
