import { hasCode } from '../../../common/errors/index.ts'
import { refusalCode, refusalStatus } from '../../base/index.ts'

/** By the service, or by the desktop, which lets nothing pass that is too long or malformed. */
export function isRefusal(failure: unknown): boolean {
  const status = refusalStatus(failure)
  return (status >= 400 && status <= 499) || hasCode(failure, 'INVALID_INPUT')
}

/** The service has said no, and would say so again. After any other failure the operation may still take effect. */
export function isFinalRefusal(failure: unknown): boolean {
  return isRefusal(failure) && ![408, 429].includes(refusalStatus(failure))
}

/** The service has never received that operation. */
export function isCloudOperationNotFound(failure: unknown): boolean {
  return refusalStatus(failure) === 404 && refusalCode(failure) === 'CLOUD_OPERATION_NOT_FOUND'
}

export function isTaskSubmissionNotFound(failure: unknown): boolean {
  return refusalStatus(failure) === 404 && refusalCode(failure) === 'CLOUD_TASK_SUBMISSION_NOT_FOUND'
}
