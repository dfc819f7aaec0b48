/*
 * Finds out how far an operation has come and puts the answer into one shape, whether it went out
 * as a task submission or as a plain operation. For a submission that the service doesn't know,
 * the time since it was sent decides: it is either still open for posting or treated as expired.
 * The wording for a rejected operation is chosen from the same result.
 */
import {
  type CloudComputerClient,
  type CloudReceipt,
  type CloudTaskSubmission,
  cloudCodeText,
  isTaskSubmissionNotFound,
  taskSubmissionReceipt,
  taskSubmissionStatusTexts,
} from '../client/index.ts'
import { type CloudPendingOperation, isTaskSubmissionPath } from '../operations/pending-operation.ts'
import { pendingOperationTarget } from './operation-forms.ts'

export interface Progress {
  receipt: CloudReceipt
  submission?: CloudTaskSubmission
}

/** After that a message would surprise its own sender. */
const submissionWindowMs = 600_000

/** Returns nothing for a task submission that the service doesn't know, and that may still be posted. */
export async function readProgress(
  client: CloudComputerClient,
  operation: CloudPendingOperation,
  followedSince: number,
): Promise<Progress | undefined> {
  const { operation_id } = operation.body
  if (!isTaskSubmissionPath(operation)) return { receipt: await client.receipt(operation_id) }
  const submission = await client.taskReceipt(operation_id).catch(failure => {
    // Just the "not found" answer has a meaning here. Other failures, such as a lost connection,
    // go on to the caller, or a submission could be taken for expired without an answer.
    if (!isTaskSubmissionNotFound(failure)) throw failure
    return mayBePosted(operation, followedSince) ? undefined : expired(operation)
  })
  // The submission made by expired passes this check, because its ids come from the operation
  // itself.
  if (submission && !belongsTo(operation, submission)) throw new Error('The receipt is that of another submission.')
  return submission && { submission, receipt: taskSubmissionReceipt(submission) }
}

export function mayBePosted({ preview }: CloudPendingOperation, followedSince: number): boolean {
  // Without a preview the time counts from when following began. An age of 599,999 ms is still
  // inside the window and 600,000 ms is not. Math.abs also closes it when the clock was set back
  // by that much.
  return Math.abs(Date.now() - (preview?.sentAt ?? followedSince)) < submissionWindowMs
}

export function rejectionText({ receipt, submission }: Progress): string {
  if (!submission) return '操作未完成，输入已保留，请查看电脑状态后重试。'
  const { code } = receipt.result
  // A code in the receipt is more exact than the status, so it comes first.
  return code ? cloudCodeText(code) : (taskSubmissionStatusTexts[submission.status] ?? '')
}

function belongsTo(operation: CloudPendingOperation, { operation_id, computer_id, project_id }: CloudTaskSubmission) {
  const { computerId, projectId } = pendingOperationTarget(operation)
  // The session id is left out of the comparison.
  return operation_id === operation.body.operation_id && computer_id === computerId && project_id === projectId
}

function expired(operation: CloudPendingOperation): CloudTaskSubmission {
  const { computerId, projectId, sessionId } = pendingOperationTarget(operation)
  return {
    operation_id: operation.body.operation_id,
    computer_id: computerId,
    project_id: projectId,
    session_id: sessionId,
    status: 'expired',
    revision: 1,
    client_message_id: '',
    cancel_requested: false,
    result: { code: 'CLOUD_TASK_SUBMISSION_EXPIRED' },
  }
}
