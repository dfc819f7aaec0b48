/*
 * Answers a summary call of the root agent with one page from the summary reader, and turns every
 * failure into an unsuccessful result with a code.
 */
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import type { ToolCall } from '../tool-call.ts'
import { toolResult } from '../tool-result.ts'

export async function serveSummaryCall(call: ToolCall): Promise<DynamicToolResult> {
  const { subagentSummary, parentThreadId } = call.host
  try {
    if (parentThreadId || !subagentSummary || !call.matchesPlainTool || !(await call.isOwnerSignedIn())) {
      throw new Error('SUMMARY_ROOT_ONLY')
    }
    call.fence.check()
    const page = await subagentSummary.query(call.context.turnId, call.params.arguments)
    call.fence.check()
    // The query and the sign-in check are waits, during which the account may change or the
    // request be withdrawn. The page is then dropped.
    if (!(await call.isOwnerSignedIn()) || !call.isPending) throw new Error('SUMMARY_CONNECTION_CHANGED')
    call.fence.check()
    return toolResult(true, page)
  } catch (error) {
    // Only a message that is a code and nothing else is passed on.
    return toolResult(false, {
      code: /^SUMMARY_[A-Z_]+$/.exec(messageOf(error))?.[0] ?? 'SUMMARY_UNAVAILABLE',
      message:
        'Summary is unavailable or stale. Do not treat missing results as completed work; retry the first page in the current root turn.',
    })
  }
}
