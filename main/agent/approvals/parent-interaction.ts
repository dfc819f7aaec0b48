/*
 * Puts one code and message into two shapes: an object that `Approvals` sends as JSON in the error
 * of a runtime request, and a `DesktopError` that rejects a question from one of the desktop's own
 * tools.
 */
import { DesktopError } from '../../../common/errors/index.ts'

const code = 'PARENT_INTERACTION_REQUIRED'
const message =
  'Only the root agent communicates with the user. Report this question or blocked operation to your parent with collaboration.send_message, including the exact information or approval needed. Do not ask the user directly, retry the blocked operation, or treat this response as permission. Wait for the parent to relay the user response or perform the authorized operation.'

/** What a sub-agent is told when it turns to the user. */
export function parentInteractionAnswer(parentThreadId: string) {
  return { code, parentThreadId, message, next_action: 'report_to_parent' }
}

export function parentInteractionError(): DesktopError {
  return new DesktopError(code, message)
}
