import type { MessageAttachment, MessageImage } from '../files/index.ts'
import type { AsyncQuestion } from '../runtime/index.ts'
import type { HitlRecords } from './hitl-records.ts'

/** The answer to questions that the agent asked without waiting. It goes out as an ordinary user message. */
export interface AsyncAnswerRecord {
  /** One for each question. */
  answers: string[]
  /** The positions of the secret ones, if any. The record travels without the message that asked. */
  secretAt?: number[]
  status: 'draft' | 'sending' | 'answered' | 'failed' | 'uncertain'
  /** The same in every attempt to send it. */
  clientUserMessageId?: string
  error?: string
}

/** It has left or may have. Until that is settled, the session sends nothing else. */
export function isAnswerInDoubt({ status }: AsyncAnswerRecord): boolean {
  return status === 'sending' || status === 'uncertain'
}

export function markAnswered(record: AsyncAnswerRecord): void {
  record.status = 'answered'
  delete record.error
}

/** Only for an answer that has certainly not arrived. The user may send it again. */
export function markRefused(record: AsyncAnswerRecord): void {
  record.status = 'failed'
  record.error = '本次答复未被接受，草稿已保留。'
}

/** The part of a session's interactions that is about questions. */
export interface QuestionInteractions {
  /** By the id of the agent message that asked. */
  answers: Record<string, AsyncAnswerRecord>
  /** Absent until the first question. */
  hitl?: HitlRecords
}

/** What the rules about questions read of a display item. */
export interface TranscriptItem {
  id: string
  type: string
  text: string
  clientId?: string
  delivery?: 'async'
  questions?: AsyncQuestion[]
  attachments?: MessageAttachment[]
  images?: MessageImage[]
}

/** From the id of each user message that carried answers to the id of the agent message that asked. */
export function asyncAnswerMessages(
  items: readonly TranscriptItem[],
  interactions: QuestionInteractions | undefined,
): Map<string, string> {
  const askedBy = new Map<string, string>()
  for (const item of items) {
    const sentAs = clientIdOfAnswer(item, interactions)
    if (!sentAs) continue
    const [message, another] = items.filter(({ type, clientId }) => type === 'userMessage' && clientId === sentAs)
    if (message && !another) askedBy.set(message.id, item.id)
  }
  return askedBy
}

function clientIdOfAnswer({ id, delivery, questions }: TranscriptItem, interactions: QuestionInteractions | undefined) {
  if (delivery !== 'async' || !questions?.length) return undefined
  const record = interactions?.answers[id]
  const isComplete = record?.status === 'answered' && record.answers.length === questions.length
  return isComplete ? record.clientUserMessageId : undefined
}
