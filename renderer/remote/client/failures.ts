import { fieldsOf } from '../../../lib/pure/records.ts'
import { refusalDetail } from '../../base/index.ts'

const responseOf = (failure: unknown) => fieldsOf(fieldsOf(failure).response)

/** 0 when the service didn't answer. */
export function statusOf(failure: unknown): number {
  return Number(responseOf(failure).status ?? 0)
}

export function serviceCodeOf(failure: unknown): string | undefined {
  const { code } = refusalDetail(responseOf(failure).data)
  return typeof code === 'string' ? code : undefined
}

export function isRefusal(failure: unknown): boolean {
  return statusOf(failure) >= 400 && statusOf(failure) <= 499
}

/** The service has said no, and would say so again. After any other failure the operation may still take effect. */
export function isFinalRefusal(failure: unknown): boolean {
  return isRefusal(failure) && ![408, 429].includes(statusOf(failure))
}

/** The service has never received that operation. */
export function isCloudOperationNotFound(failure: unknown): boolean {
  return statusOf(failure) === 404 && serviceCodeOf(failure) === 'CLOUD_OPERATION_NOT_FOUND'
}

export function isTaskSubmissionNotFound(failure: unknown): boolean {
  return statusOf(failure) === 404 && serviceCodeOf(failure) === 'CLOUD_TASK_SUBMISSION_NOT_FOUND'
}
