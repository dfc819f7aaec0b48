/*
 * Checks questions that an agent message asks and the answers given to them, and joins both into
 * one user message. Questions and answers are matched by position only, so their order and number
 * must stay the same from the check to the joined text.
 */
import * as v from 'valibot'
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import type { AsyncQuestion } from '../../../common/runtime/index.ts'
import { isNonBlank, maxItemTextLength } from './item-text.ts'

const maxAnswerLength = 20_000

const nonBlank = v.custom<string>(isNonBlank)
const questionSchema = v.object({
  title: nonBlank,
  options: v.nullish(v.pipe(v.array(nonBlank), v.nonEmpty())),
  secret: v.optional(v.unknown()),
})
const questionsSchema = v.pipe(v.array(questionSchema), v.nonEmpty())

/** The questions of an agent message. One that is malformed voids them all. */
export function asyncQuestionList(value: unknown): AsyncQuestion[] | undefined {
  // The size is measured on the value as received, including members that the schema doesn't name
  // and the result drops.
  if (!v.is(questionsSchema, value) || JSON.stringify(value).length > maxItemTextLength) return undefined
  return value.map(({ title, secret, options }) => ({
    title,
    ...(secret === true && { secret }),
    ...(options && { options }),
  }))
}

/** Returns the answers trimmed. */
export function checkAsyncAnswers(questions: readonly AsyncQuestion[], answers: unknown): string[] {
  if (!Array.isArray(answers) || answers.length !== questions.length || !answers.every(isAnswer)) {
    throw invalidInput('请回答全部问题。')
  }
  const trimmed = answers.map(answer => answer.trim())
  // The limit applies to the joined message, so titles and labels use up part of it: answers that
  // each pass isAnswer can still be too long together.
  if (asyncAnswerText(questions, trimmed).length > maxMessageLength) throw invalidInput('答复过长，请缩短后再发送。')
  return trimmed
}

function isAnswer(value: unknown): value is string {
  return isNonBlank(value) && value.length <= maxAnswerLength
}

/** The user message that carries the answers. */
export function asyncAnswerText(questions: readonly AsyncQuestion[], answers: readonly string[]): string {
  return questions.map(({ title }, index) => `问题：${title}\n答复：${answers[index]}`).join('\n\n')
}
