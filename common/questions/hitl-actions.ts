import type { HitlWaitMode } from '../settings/index.ts'
import type { HitlResolutionSource } from './hitl-records.ts'

export interface HitlAction {
  key: string
  /** `terminate` ends a `human_action` question without an answer. Only the browser task may send it. */
  operation: 'present' | 'heartbeat' | 'interact' | 'draft' | 'submit' | 'terminate'
  /** For `draft` and `submit`: one for each question. */
  answers?: string[]
  /** The same in every attempt to submit one question. Required for `terminate`. */
  submissionId?: string
  /** For `terminate`. */
  expectedRevision?: number
}

/** Asks to settle an `uncertain` question from the runtime's history. */
export interface HitlReconcileAction {
  key: string
  operation: 'reconcile'
}

/** Of an action that was already handled or can no longer apply. Any other has no result. */
export interface HitlActionResult {
  code: 'HITL_STALE' | 'HITL_ALREADY_ACCEPTED' | 'HITL_SUBMISSION_PENDING'
  revision: number
}

export interface HitlPolicy {
  hitlWaitMode: HitlWaitMode
  hitlTimeoutSeconds: number
  /** The turn carries out a plan: nobody is there, so questions take their recommended options at once. */
  planAutoDefaults?: boolean
}

interface Reply {
  schema: 'vrd.hitl/v1'
  requestKey: string
  submissionId: string
}

export interface HitlAnsweredReply extends Reply {
  resolutionSource: Exclude<HitlResolutionSource, 'user_cancelled'>
  answeredAt: number
  /** `optionId` is absent for free text. */
  answers: { questionId: string; answer: string; optionId?: string }[]
}

export interface HitlEndedReply extends Reply {
  resolutionSource: 'user_cancelled'
  cancelled: true
  cancelledAt: number
  message: string
}

/** The JSON in the result of a question's tool call. */
export type HitlReply = HitlAnsweredReply | HitlEndedReply
