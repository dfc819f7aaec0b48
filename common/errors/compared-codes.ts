import { isRecord } from '../../lib/pure/records.ts'

/**
 * The codes that some code of ours tells apart, in alphabetical order. Any code can be thrown without being listed:
 * it comes here with the first comparison, so that a misspelt comparison doesn't compile.
 */
export type ComparedCode =
  | 'ACCOUNT_CHANGED'
  | 'ACCOUNT_RESTORING'
  | 'ACCOUNT_UNAVAILABLE'
  | 'ANSWER_FEEDBACK_DISABLED'
  | 'ANSWER_UNCERTAIN'
  | 'ATTACHMENT_UNAVAILABLE'
  | 'AUTH_REQUIRED'
  | 'AVATAR_NOT_SET'
  | 'AVATAR_SYNC_UNAVAILABLE'
  | 'BRIDGE_UNANSWERED'
  | 'CANCELLED'
  | 'CLOUD_NAME_EXISTS'
  | 'CLOUD_NODE_NOT_FOUND'
  | 'CLOUD_OBJECT_NOT_READY'
  | 'CLOUD_OPERATION_NOT_FOUND'
  | 'CLOUD_OPERATION_PENDING'
  | 'CLOUD_PARTS_INCOMPLETE'
  | 'CLOUD_QUOTA_EXCEEDED'
  | 'CLOUD_RESUME_WRITE_FAILED'
  | 'CLOUD_UPLOAD_NOT_FOUND'
  | 'CLOUD_UPLOAD_NOT_PENDING'
  | 'CLOUD_UPLOAD_NOT_READY'
  | 'CONNECTION_RESET'
  | 'CREDENTIAL_STORE'
  | 'DIRECTORY_NOT_FOUND'
  | 'DISK_FULL'
  | 'DISK_READ_ONLY'
  | 'DRAFT_CHANGED'
  | 'DRAG_BUSY'
  | 'DRAG_DEFERRED'
  | 'ERR_CANCELED'
  | 'FEATURE_UNAVAILABLE'
  | 'FILE_ACCESS_DENIED'
  | 'INVALID_INPUT'
  | 'INVALID_THREAD'
  | 'LOGIN_REQUIRED'
  | 'MANUAL_INSTALL_REQUIRED'
  | 'MEMORY_PENDING'
  | 'MODEL_CONFIG_REQUIRED'
  | 'MODEL_UNAVAILABLE'
  | 'NAVIGATION_CANCELLED'
  | 'NETWORK_TIMEOUT'
  | 'NETWORK_UNAVAILABLE'
  | 'OFFICE_BUSY'
  | 'OFFICE_REQUIRED'
  | 'OK'
  | 'OPERATION_NOT_FOUND'
  | 'PATH_BLOCKED'
  | 'PLANS_DISABLED'
  | 'PLAN_INVALID_AUTHORIZATION'
  | 'PLAN_MIGRATION_DISABLED'
  | 'QUEUE_UNCERTAIN'
  | 'RATE_LIMITED'
  | 'REACTION_REVISION_CONFLICT'
  | 'READ_TIMEOUT'
  | 'REMOTE_DEVICE_422'
  | 'REMOTE_DISABLED'
  | 'SANDBOX_REJECTED'
  | 'SECURE_STORAGE_DECRYPT_FAILED'
  | 'SECURE_STORAGE_READ_FAILED'
  | 'SECURE_STORAGE_TIMEOUT'
  | 'SECURE_STORAGE_UNAVAILABLE'
  | 'SESSION_CHANGED'
  | 'SESSION_EXPIRED'
  | 'SESSION_INVALID'
  | 'SETTINGS_CONFLICT'
  | 'SIDEBAR_CURSOR_EXPIRED'
  | 'UNAVAILABLE'
  | 'UPDATE_REQUIRED'

/**
 * The code of a failure. The last member stands for all that aren't listed, as `string` would swallow the others.
 * Give a list of codes the type `ErrorCode[]`: an array of plain strings is not checked.
 */
export type ErrorCode = ComparedCode | '(any other code)'

export function asErrorCode(code: string): ErrorCode {
  return code as ErrorCode
}

/** For whatever was caught, and for a refusal from the bridge. */
export function hasCode(failure: unknown, ...codes: ComparedCode[]): boolean {
  return isRecord(failure) && codes.some(code => code === failure.code)
}

/** Whether it is the connection that failed, so that the same request may pass later. */
export function isTransientConnection(failure: unknown): boolean {
  return hasCode(failure, 'NETWORK_UNAVAILABLE', 'NETWORK_TIMEOUT', 'CONNECTION_RESET', 'ACCOUNT_UNAVAILABLE')
}

/** Whether a check of the account ended without a word about the account, which then keeps what it had. */
export function isAccountInDoubt(failure: unknown): boolean {
  return isTransientConnection(failure) || hasCode(failure, 'RATE_LIMITED')
}
