/*
 * Records a started and a failed result event for a call refused during admission. Both share
 * their attributes, with zero duration and no attempts, because nothing was dispatched.
 */
import { sha256Hex } from '../../../../lib/sha256.ts'
import { deterministicEventId, recordObservation } from '../../../core/index.ts'
import type { ToolCall } from '../tool-call.ts'

/** A call that never reached the browser is counted like any other: as a start and a result. */
export function recordBrowserPreflightFailure({ host, params, context }: ToolCall, code: string): void {
  const { owner, threadId, turnId, callId } = context
  // A child thread's failure counts toward its parent's conversation.
  const taskId = host.parentThreadId ?? threadId
  const attributes = {
    module: 'browser',
    conversation_id: taskId,
    turn_id: turnId,
    tool_call_id: callId,
    actor_id: sha256Hex(`${owner}:${threadId}`).slice(0, 16),
    browser_tool: params.tool,
    browser_action: 'none',
    browser_phase: 'resolve',
    dispatch_state: 'not_started',
    attempt: 0,
    recovery_count: 0,
    control_epoch: 0,
    ledger_inflight: 0,
    ledger_cached: 0,
    ledger_bytes: 0,
  }
  // The ids derive from the owner, event name and call, so recording the same call twice yields
  // the same ids, while its two events differ.
  const eventOf = (name: string) => ({
    event_name: name,
    event_id: deterministicEventId(owner, name, [taskId, threadId, turnId, callId].join(':')),
    duration_ms: 0,
    attributes,
  })
  // Free text in an error is replaced, so it does not enter the events as a code.
  const errorCode = /^[A-Z0-9_]{1,80}$/.test(code) ? code : 'BROWSER_POLICY_FAILED'
  recordObservation({ ...eventOf('browser.tool.started'), result: 'pending', level: 'info' }, owner)
  recordObservation(
    { ...eventOf('browser.tool.result'), result: 'failed', level: 'error', error_code: errorCode },
    owner,
  )
}
