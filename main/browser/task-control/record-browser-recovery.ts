/*
 * Reports one step of a browser recovery as an observation event for the account. The event id is
 * built from the account, the event name and a key of the step, so a repeat of the same step has
 * the same inputs, while pending and success of one operation differ.
 */
import { isTextBetween } from '../../../lib/pure/records.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { deterministicEventId, recordObservation } from '../../core/index.ts'
import type { ControlRequest } from './control-request.ts'

interface RecoveryStep {
  action: string
  result: 'pending' | 'success' | 'failed'
  code?: string
}

/** Agents and questions are named by digests that the account salts. */
export function recordBrowserRecovery(accountKey: string, request: ControlRequest, step: RecoveryStep): void {
  const { taskId, executionTaskId, operationId, epoch, questionKey, questionRevision } = request
  const { action, result, code = '' } = step
  // A malformed request id counts as none: the event leaves it out and the key gets an empty part.
  const requestId = isTextBetween(request.requestId, 1, 200) ? request.requestId : ''
  const name = 'browser.recovery'
  // Absent ids join as empty parts, for example t1::op1:open::failed without an executing task or
  // request id.
  const key = [taskId, executionTaskId, operationId, action, requestId, result].join(':')
  // Keeps 16 hex digits, or 64 bits, of the digest.
  const disguise = (id: string) => sha256Hex(`${accountKey}:${id}`).slice(0, 16)
  const event = {
    event_name: name,
    event_id: deterministicEventId(accountKey, name, key),
    ...(operationId && { operation_id: operationId }),
    ...(requestId && { request_id: requestId }),
    result,
    level: result === 'failed' ? 'warn' : 'info',
    ...(/^[A-Z_]{1,80}$/.test(code) && { error_code: code }),
    attributes: {
      module: 'browser',
      conversation_id: taskId ?? '',
      actor_id: disguise(executionTaskId || taskId || ''),
      recovery_action: action,
      control_epoch: epoch ?? 0,
      ...(questionKey && { question_id: disguise(questionKey), revision: questionRevision ?? 0 }),
    },
  } as const
  recordObservation(event, accountKey)
}
