/*
 * Decides what an action from the screen may still do to a question record, without changing that
 * record. While the question is open, `screenAction` returns undefined and the action may go on;
 * afterwards a repeat gets a result and a fresh submission gets an error. Repeats are recognised
 * by their submission id, so one reply sent twice isn't taken for two.
 */
import { DesktopError, invalidInput, standardError } from '../../../common/errors/index.ts'
import {
  type HitlAction,
  type HitlActionResult,
  type HitlQuestionRecord,
  isHitlOpen,
} from '../../../common/questions/index.ts'
import { matches } from '../../../lib/pure/records.ts'

const operations: unknown[] = ['present', 'heartbeat', 'interact', 'draft', 'submit', 'terminate']
const submissionIdPattern = /^[a-zA-Z0-9-]{1,100}$/

export function isOperation(operation: unknown): operation is HitlAction['operation'] {
  return operations.includes(operation)
}

/** Refuses a malformed action, and returns the result of one that comes after the question has ended. */
export function screenAction(record: HitlQuestionRecord, action: HitlAction): HitlActionResult | undefined {
  const { operation, submissionId } = action
  if (!isOperation(operation)) throw invalidInput('无效答复操作。')
  if (operation === 'submit' && submissionId !== undefined) {
    if (!matches(submissionId, submissionIdPattern)) throw invalidInput('答复标识无效。')
    // A submission id stands for one set of answers. Reusing it with other text is refused even
    // while the question is open.
    if (isRepeat(record, action) && !hasSameAnswers(record, action.answers)) {
      throw new DesktopError('HITL_SUBMISSION_CHANGED', '提交编号对应的答案不一致，请核对已保存的答复。')
    }
  }
  if (isHitlOpen(record)) return undefined

  const { status, revision } = record
  // A repeat must match the way the question ended: a submit that carries the id of a cancellation
  // still ends in an error.
  const endedThatWay =
    operation === 'submit' ? status === 'answered' : operation === 'terminate' && status === 'cancelled'
  if (endedThatWay && isRepeat(record, action)) return { code: 'HITL_ALREADY_ACCEPTED', revision }
  if (operation === 'submit') throw new DesktopError('HITL_SETTLED', '此问题已结束，请查看已保存的答复。')
  return { code: 'HITL_STALE', revision }
}

/** The result of any action while the one reply is on its way. */
export function resultWhileSent(record: HitlQuestionRecord, action: HitlAction): HitlActionResult {
  const { revision } = record
  if (action.operation !== 'submit' && action.operation !== 'terminate') return { code: 'HITL_STALE', revision }
  if (isRepeat(record, action)) return { code: 'HITL_SUBMISSION_PENDING', revision }
  throw new DesktopError('HITL_SUBMISSION_PENDING', '答案已提交，正在核对结果，不会重复发送。')
}

/** Returns the submission id. */
export function validateTermination(record: HitlQuestionRecord, action: HitlAction): string {
  // Each `moveTo` raises the revision, so a request based on an older view of the question is
  // refused as stale.
  if (record.input.purpose !== 'human_action' || record.revision !== action.expectedRevision)
    throw standardError('HITL_STALE')
  if (!matches(action.submissionId, submissionIdPattern)) throw invalidInput('结束操作标识无效。')
  return action.submissionId
}

function isRepeat(record: HitlQuestionRecord, { submissionId }: HitlAction): boolean {
  return submissionId !== undefined && submissionId === record.submissionId
}

function hasSameAnswers(record: HitlQuestionRecord, answers: unknown): boolean {
  // Only the incoming text is trimmed: ' TPM ' equals a stored 'TPM'. Order counts.
  return (
    Array.isArray(answers) &&
    answers.length === record.answers.length &&
    answers.every((answer, index) => typeof answer === 'string' && answer.trim() === record.answers[index])
  )
}
