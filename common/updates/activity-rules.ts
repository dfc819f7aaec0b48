import { fieldsOf, matches } from '../../lib/pure/records.ts'

export const activityRetentionMs = 7 * 24 * 60 * 60 * 1000
/** A stored event that is dated further ahead isn't loaded. */
export const activityClockToleranceMs = 300_000

/** No other action is recorded. */
export const activityActions = [
  'agent_message',
  'collaboration_message',
  'file_upload',
  'file_download',
  'file_preview',
  'project_created',
  'plan_created',
  'plan_run',
  'conversation_read',
] as const

export type ActivityAction = (typeof activityActions)[number]

/** The id by which a repeated request counts once. Without one, no activity is recorded. */
export function pickActivityOperationId(body: unknown, response: unknown, key?: string): string | undefined {
  const { operation_id, message_id, id } = fieldsOf(response)
  const first = fieldsOf(body).operation_id ?? key ?? operation_id ?? message_id ?? id
  return matches(first, /^[\w.:-]{1,128}$/) ? first : undefined
}
