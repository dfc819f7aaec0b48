import {
  type HitlPolicy,
  type HitlQuestionRecord,
  type HitlStatus,
  recommendedHitlLabels,
} from '../../../common/questions/index.ts'

// Records change in place: the session manager stores the very objects that the broker holds.

export function newRecord(
  call: Pick<HitlQuestionRecord, 'key' | 'turnId' | 'callId' | 'input'>,
  fields: Partial<HitlQuestionRecord>,
): HitlQuestionRecord {
  return {
    ...call,
    revision: 0,
    status: 'waiting_manual',
    answers: recommendedHitlLabels(call.input),
    interacted: false,
    timeoutSeconds: 60,
    mode: 'manual',
    createdAt: 0,
    ...fields,
  }
}

export function hasSecret({ input }: Pick<HitlQuestionRecord, 'input'>): boolean {
  return input.questions.some(question => question.secret)
}

export function modeOf(input: HitlQuestionRecord['input'], isAsync: boolean, { hitlWaitMode }: HitlPolicy) {
  return input.purpose === 'decision' && !hasSecret({ input }) && !isAsync ? hitlWaitMode : 'manual'
}

export function isSent({ status }: HitlQuestionRecord): boolean {
  return status === 'submitting' || status === 'uncertain'
}

/** An error belongs to the status in which it arose: nobody can "try again" what has been sent or interrupted since. */
export function moveTo(record: HitlQuestionRecord, status: HitlStatus, fields: Partial<HitlQuestionRecord> = {}): void {
  delete record.deadline
  if (status !== record.status) delete record.error
  Object.assign(record, fields, { status, revision: record.revision + 1 })
}

export function makeManual(record: HitlQuestionRecord, error?: string): void {
  moveTo(record, 'waiting_manual', { interacted: true, ...(error && { error }) })
}

/** Only for a reply that has certainly not left. */
export function withdrawSubmission(record: HitlQuestionRecord, error?: string): void {
  delete record.submissionId
  delete record.resolutionSource
  makeManual(record, error)
}

/** The runtime that asked is gone. */
export function interruptRecord(record: HitlQuestionRecord): void {
  moveTo(record, isSent(record) ? 'uncertain' : 'interrupted', { interacted: true })
}
