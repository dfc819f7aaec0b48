import { type DisplayItem, turnIdOf } from '../../../common/conversation/index.ts'
import {
  type HitlQuestionRecord,
  type HitlQuestionSet,
  type HitlRecords,
  isHitlSettled,
} from '../../../common/questions/index.ts'
import { fieldsOf, oneOf, parseJson } from '../../../lib/pure/records.ts'
import { hitlSchema } from './hitl-reply.ts'
import { isSent, moveTo, newRecord } from './record-changes.ts'
import { validateHitlQuestions } from './validate-questions.ts'

const maxAnswerLength = 200_000
const answerSources = ['user', 'timeout_recommended', 'plan_default'] as const

interface RecordedCall {
  input: HitlQuestionSet
  reply: Record<string, unknown>
}

// Settling runs at every change of a conversation, and an item never changes in place: each is parsed once.
const recordedCalls = new WeakMap<DisplayItem, RecordedCall | undefined>()

/**
 * Only the conversation proves what the runtime received. Returns whether a record changed and so needs saving.
 * `records` is called only when there is a question.
 */
export function settleHitlRecords(items: readonly DisplayItem[], records: () => HitlRecords): boolean {
  let changed = false
  for (const item of items) {
    if (item.type !== 'hitl' || !item.detail || records()[item.id]?.status === 'answered') continue
    if (!recordedCalls.has(item)) recordedCalls.set(item, readRecordedCall(item.detail))
    const call = recordedCalls.get(item)
    const hasChanged = call
      ? settle(records(), item.id, call)
      : item.status === 'interrupted' && loseReply(records()[item.id])
    if (hasChanged) changed = true
  }
  return changed
}

function readRecordedCall(detail: string): RecordedCall | undefined {
  const { input, result } = fieldsOf(parseJson(detail))
  const reply = typeof result === 'string' ? parseJson(result) : undefined
  if (!reply) return undefined
  try {
    return { input: validateHitlQuestions(input, true), reply: fieldsOf(reply) }
  } catch {
    // The model was told that its call was malformed, and no question was ever shown.
    return undefined
  }
}

function settle(records: HitlRecords, key: string, { input, reply }: RecordedCall): boolean {
  const isNew = !records[key]
  const turnId = turnIdOf(key)
  const call = { key, turnId, callId: key.slice(turnId.length + 1), input }
  const record = records[key] ?? newRecord(call, { status: 'interrupted', interacted: true })
  records[key] = record
  return applyReply(record, reply) || isNew
}

/**
 * The call was cut off without a result, so the reply that was on its way never arrived. In doubt for good, it would
 * keep out every later question.
 */
function loseReply(record: HitlQuestionRecord | undefined): boolean {
  if (!record || !isSent(record)) return false
  delete record.submissionId
  delete record.resolutionSource
  moveTo(record, 'interrupted')
  return true
}

function applyReply(record: HitlQuestionRecord, reply: Record<string, unknown>): boolean {
  const { submissionId, answeredAt } = reply
  if (reply.schema !== hitlSchema || reply.requestKey !== record.key || typeof submissionId !== 'string') return false
  if (submissionId !== (record.submissionId ?? submissionId)) return false

  if (reply.cancelled === true && reply.resolutionSource === 'user_cancelled') {
    if (isHitlSettled(record)) return false
    moveTo(record, 'cancelled', { submissionId, resolutionSource: 'user_cancelled' })
  } else {
    const answers = readAnswers(record.input, reply.answers)
    const resolutionSource = oneOf(reply.resolutionSource, answerSources)
    if (!answers || !resolutionSource) return false
    const time = typeof answeredAt === 'number' && { answeredAt }
    moveTo(record, 'answered', { answers, submissionId, resolutionSource, ...time })
  }
  return true
}

function readAnswers({ questions }: HitlQuestionSet, entries: unknown): string[] | undefined {
  if (!Array.isArray(entries) || entries.length !== questions.length) return undefined
  const answers = entries
    .map(fieldsOf)
    .map(({ questionId, answer }, index) =>
      questionId === questions[index]?.id && typeof answer === 'string' ? answer : '',
    )
  return answers.every(answer => answer.trim()) ? answers.map(answer => answer.slice(0, maxAnswerLength)) : undefined
}
