/*
 * Checks question sets and the answers to them, whose shape and size are unknown until then. A set
 * passes from its outline to its questions and then to their options, and the first breach throws.
 * The short form is first expanded into a full set and then goes through the same checks. Answers
 * and drafts share one test of count, type and length; answers must also be filled.
 */
import { invalidInput } from '../../../common/errors/index.ts'
import type { HitlQuestionSet } from '../../../common/questions/index.ts'
import { fieldsOf, hasOnlyKeys, isRecord } from '../../../lib/pure/records.ts'

/**
 * Counts the characters of the JSON text, not bytes, and applies to a whole set as well as to all
 * answers together.
 */
const maxJsonLength = 50_000
const maxAnswerLength = 20_000
const purposes: unknown[] = ['decision', 'information', 'human_action']

/** Returns a copy of the set. A breach is thrown with its `HITL_INVALID_…` code as the message, for the model. */
export function validateHitlQuestions(input: unknown, allowShortForm = false): HitlQuestionSet {
  const given = readOutline(input)
  // The outline is read a second time because the added ids and options can push the expanded set
  // over the length limit.
  const set = allowShortForm && given.purpose === undefined ? readOutline(fromShortForm(given.questions)) : given
  if (!hasOnlyKeys(set, ['purpose', 'questions']) || !purposes.includes(set.purpose)) {
    throw new Error('HITL_INVALID_PURPOSE')
  }
  const questionIds = new Set<string>()
  for (const question of set.questions) validateQuestion(question, questionIds)
  // The copy keeps later changes to the caller's object out of the checked set.
  return structuredClone(set) as HitlQuestionSet
}

/** Returns the answers trimmed. */
export function validateHitlAnswers(set: HitlQuestionSet, answers: unknown): string[] {
  if (!isAnswerTo(set, answers)) throw invalidInput('请回答全部问题。')
  return answers.map(answer => answer.trim())
}

export function isAnswerTo(set: HitlQuestionSet, answers: unknown): answers is string[] {
  return isDraftOf(set, answers) && answers.every(answer => answer.trim())
}

/** Unlike answers, drafts may be blank. */
export function isDraftOf({ questions }: HitlQuestionSet, answers: unknown): answers is string[] {
  // `Array.from` turns the holes of a sparse array into undefined, which then fails the type test;
  // `every` on the array itself would skip them.
  return (
    Array.isArray(answers) &&
    answers.length === questions.length &&
    Array.from(answers).every(answer => typeof answer === 'string' && answer.length <= maxAnswerLength) &&
    JSON.stringify(answers).length <= maxJsonLength
  )
}

function readOutline(input: unknown): { purpose?: unknown; questions: unknown[] } {
  if (!isRecord(input) || !isListOf(input.questions, 1) || JSON.stringify(input).length > maxJsonLength) {
    throw new Error('HITL_INVALID_QUESTIONS')
  }
  return { ...input, questions: input.questions }
}

function fromShortForm(questions: unknown[]) {
  // With this purpose `modeOf` always gives 'manual', so a short question waits for the user.
  return {
    purpose: 'information',
    questions: questions.map(fieldsOf).map(({ title, options: labels, secret }, index) => {
      // Labels get their position as id, so ['A', 'B'] becomes '0' and '1'. An empty list stays
      // empty and is refused later for having fewer than two options.
      const options = Array.isArray(labels)
        ? labels.map((label, position) => ({ id: String(position), label }))
        : [{ id: 'wait', label: '等待我补充' }]
      if (options.length === 1) options.push({ id: 'other', label: '另行说明' })
      return {
        id: String(index),
        title,
        options,
        recommendedOptionId: options[0]?.id,
        ...(secret === true && { secret }),
      }
    }),
  }
}

function validateQuestion(question: unknown, usedIds: Set<string>): void {
  if (
    !hasOnlyKeys(question, ['id', 'title', 'options', 'recommendedOptionId', 'secret']) ||
    (question.secret !== undefined && typeof question.secret !== 'boolean') ||
    !claim(question.id, 100, usedIds) ||
    !isFilled(question.title, 2000) ||
    !isListOf(question.options, 2)
  ) {
    throw new Error('HITL_INVALID_QUESTION')
  }
  // Both sets start empty for each question, so two questions may share option ids. Labels must
  // differ within a question because an answer is stored as a label and `answeredReply` looks up
  // the option by it.
  const ids = new Set<unknown>()
  const labels = new Set<unknown>()
  for (const option of question.options) {
    const isValid =
      hasOnlyKeys(option, ['id', 'label']) && claim(option.id, 100, ids) && claim(option.label, 2000, labels)
    if (!isValid) throw new Error('HITL_INVALID_OPTION')
  }
  if (!ids.has(question.recommendedOptionId)) throw new Error('HITL_INVALID_RECOMMENDATION')
}

function isListOf(value: unknown, least: number): value is unknown[] {
  return Array.isArray(value) && value.length >= least && value.length <= 10
}

function isFilled(text: unknown, maxLength: number): boolean {
  return typeof text === 'string' && text.trim() !== '' && text.length <= maxLength
}

/** Whether the text is valid and not yet used. From now on it is. */
function claim(text: unknown, maxLength: number, used: Set<unknown>): boolean {
  if (!isFilled(text, maxLength) || used.has(text)) return false
  used.add(text)
  return true
}
