/** Names exactly one answer, without its text. */
export interface AnswerRecord {
  source: 'vrd'
  origin_device_id: string
  session_id: string
  thread_id: string
  turn_id: string
  /**
   * Item ids are paired with hashes, so the record can point to content without holding it.
   */
  items: { id: string; sha256: string }[]
  revision: string
  project_name: string
  session_name: string
  terminal_status: string
}

export interface AnswerSource {
  key: string
  answer: AnswerRecord
  /** Leaves the machine only with a report in which the user included it. */
  snapshot: { question: string; answer: string; truncated: boolean }
  text: string
  itemIds: string[]
}

export type AnswerReaction = 'dislike' | 'none'

/**
 * `revision` here belongs to the reaction, and `expectedRevision` in a `reaction` action is its
 * counterpart when changing it.
 */
export interface AnswerFeedbackState {
  state: AnswerReaction
  revision: number
  request_id?: string | null
}

export interface AnswerFeedbackReceipt {
  /** Of a report. */
  ticket_no?: string | null
}

export const answerFeedbackCategories = ['unspecified', 'inaccurate', 'unhelpful', 'format', 'tool', 'other'] as const

export type AnswerFeedbackCategory = (typeof answerFeedbackCategories)[number]

/**
 * `kind` decides which fields are present. Actions that change something carry an `operationId`,
 * and the `operation` kind takes such an id alone to ask for a receipt.
 */
export type AnswerFeedbackAction =
  | { kind: 'source'; sessionId: string; turnId: string; itemIds: string[]; cloudComputerId?: string }
  | { kind: 'state'; sourceKey: string }
  | { kind: 'reaction'; sourceKey: string; operationId: string; state: AnswerReaction; expectedRevision: number }
  | {
      kind: 'submit'
      sourceKey: string
      operationId: string
      description: string
      category: AnswerFeedbackCategory
      attachmentIds: string[]
      includeSnapshot: boolean
    }
  | { kind: 'operation'; operationId: string }

/**
 * The intersection applies to each member of the union, so checking `kind` still narrows. This
 * `revision` is separate from the `expectedRevision` of a reaction.
 */
export type AnswerFeedbackRequest = AnswerFeedbackAction & { revision: number }

/**
 * The keys are the `kind` values of the actions, so `AnswerFeedbackAnswers[Kind]` gives the answer
 * to an action; a new kind needs an entry here too.
 */
export interface AnswerFeedbackAnswers {
  source: { source: AnswerSource }
  state: { state: AnswerFeedbackState }
  reaction: { receipt: AnswerFeedbackReceipt }
  submit: { receipt: AnswerFeedbackReceipt }
  operation: { receipt: AnswerFeedbackReceipt }
}
