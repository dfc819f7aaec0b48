/*
 * Takes a tool call from the runtime, records it as pending in the host and hands it to the
 * function that serves its family. A root-only tool called from a child thread is answered with an
 * unsuccessful result, questions take a path of their own, and other names are looked up in a
 * table with the sandbox as fallback. Except for questions, what the serving function resolves to
 * is sent as the answer.
 */
import type { DynamicFunction, DynamicToolResult } from '../../../common/runtime/index.ts'
import { parentInteractionAnswer } from '../approvals/parent-interaction.ts'
import { browserToolDefinitions } from './browser/browser-tool-schemas.ts'
import { serveBrowserCall } from './browser/serve-browser-call.ts'
import { cloudDriveToolDefinitions } from './cloud-drive/definitions.ts'
import { serveCloudDriveCall } from './cloud-drive/serve-cloud-drive-call.ts'
import { deliverablesToolDefinition } from './deliverables/definition.ts'
import { serveDeliverablesCall } from './deliverables/serve-deliverables-call.ts'
import { localPlanToolDefinitions } from './local-plans/definitions.ts'
import { serveLocalPlanCall } from './local-plans/serve-local-plan-call.ts'
import { serveQuestionCall } from './questions/serve-question-call.ts'
import { serveSandboxCall } from './sandbox/serve-sandbox-call.ts'
import { summaryToolDefinition } from './subagent-summary/definition.ts'
import { serveSummaryCall } from './subagent-summary/serve-summary-call.ts'
import { ToolCall, type ToolRequest } from './tool-call.ts'
import type { ToolHost } from './tool-host.ts'
import { toolResult } from './tool-result.ts'
import { webToolDefinitions } from './web/definitions.ts'
import { serveWebCall } from './web/serve-web-call.ts'

const questionTools = ['request_user_input', 'request_user_input_async']
const rootOnlyTools = [...questionTools, 'browser_handoff', 'workspace_show']

/** None of them rejects: a failure is a result, which the model can act on. */
const families: [DynamicFunction[], (call: ToolCall) => Promise<DynamicToolResult>][] = [
  [browserToolDefinitions, serveBrowserCall],
  [[summaryToolDefinition], serveSummaryCall],
  [[deliverablesToolDefinition], serveDeliverablesCall],
  [cloudDriveToolDefinitions, serveCloudDriveCall],
  [webToolDefinitions, serveWebCall],
  [localPlanToolDefinitions, serveLocalPlanCall],
]

/** Resolves when the call is answered or, for a question, when the question is open. */
export async function serveToolCall(host: ToolHost, request: ToolRequest): Promise<void> {
  // The runtime repeats its open requests when a thread is resumed.
  if (host.pending.has(request.id)) return
  // Stores the params object itself, since `ToolCall.isPending` compares by identity and would be
  // false for a copy. This runs before the first wait, so a repeat that comes in meanwhile is
  // dropped above.
  host.pending.set(request.id, request.params)
  const call = new ToolCall(host, request)
  const { tool } = request.params

  // Comes before the question branch, so that a child thread never opens a question.
  if (host.parentThreadId && rootOnlyTools.includes(tool)) {
    call.finish(toolResult(false, parentInteractionAnswer(host.parentThreadId)))
  } else if (questionTools.includes(tool)) {
    // Not finished here, because the question may still be open and `finish` would drop its
    // pending entry.
    await serveQuestionCall(call)
  } else {
    // `vrd_web_search` is found among the web definitions and goes to `serveWebCall`. A name that
    // no family declares goes to `serveSandboxCall`.
    const serve =
      families.find(([definitions]) => definitions.some(({ name }) => name === tool))?.[1] ?? serveSandboxCall
    call.finish(await serve(call))
  }
}
