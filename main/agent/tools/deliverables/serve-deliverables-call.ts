/*
 * Answers a `report_deliverables` call: it validates the paths, asks for the sub-agent review
 * where one applies, and returns the files or a failure. The same `check` runs before, during and
 * after the work, so a call whose turn, request or account is gone gets the stale answer whatever
 * the validation found.
 */
import type { Deliverable } from '../../../../common/conversation/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { messageOf } from '../../../../lib/pure/text/message-of.ts'
import type { ToolCall } from '../tool-call.ts'
import { toolResult } from '../tool-result.ts'
import { staleCallFailure } from './deliverable-errors.ts'
import { validateDeliverablePaths } from './validate-deliverable-paths.ts'

const reviewRequired = {
  code: 'SUMMARY_REVIEW_REQUIRED',
  previousListPreserved: true,
  message:
    'Before registering final files, call get_subagent_summary for this root turn and follow every nextCursor until null. Resolve incomplete history and inspect the actual child files/conclusions, then resubmit the entire final list. No files or previous registration were changed.',
}

/** Nothing is stored here: the call's result in the runtime's history is the registration. */
export async function serveDeliverablesCall(call: ToolCall): Promise<DynamicToolResult> {
  const { workspace } = call.host.state
  if (!workspace || !call.matchesPlainTool) return staleCallFailure()
  const check = async () => {
    const isSignedIn = await call.isOwnerSignedIn()
    // Comes after the await, so that it sees a stop that happened during the sign-in lookup.
    call.fence.check()
    if (!isSignedIn || !call.isPending) throw new Error('Stale call')
  }
  try {
    const validation = await validateDeliverablePaths(call.params.arguments, workspace.path, check)
    const result = 'failure' in validation ? validation.failure : await register(call, validation.files)
    // The review in `register` is awaited too, so the call may have gone stale since the last path
    // was inspected.
    await check()
    return result
  } catch {
    return staleCallFailure()
  }
}

async function register({ host, context }: ToolCall, files: Deliverable[]): Promise<DynamicToolResult> {
  // A sub-agent, or a host without summaries, registers without a review.
  if (host.parentThreadId || !host.subagentSummary) return toolResult(true, { files })
  try {
    // Clearing the list needs no review, so an empty list passes even where files would be held
    // back.
    const isRequired = host.registered.subagentSummaryRegistered && files.length > 0
    return toolResult(true, {
      files,
      subagentReview: await host.subagentSummary.registrationReview(context.turnId, isRequired),
    })
  } catch (error) {
    // Only this message becomes an answer for the model; any other error reaches the caller and
    // ends as a stale call.
    if (messageOf(error) === reviewRequired.code) return toolResult(false, reviewRequired)
    throw error
  }
}
