/*
 * Serves a web tool call: waits for the user's message, checks that the tool may run, lets the
 * adapter execute it and wraps the outcome as a result.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { adapterFailure } from '../adapter-result.ts'
import type { ToolCall } from '../tool-call.ts'
import { toolResult } from '../tool-result.ts'
import { accountChanged, webToolError } from './web-tool-error.ts'

export async function serveWebCall(call: ToolCall): Promise<DynamicToolResult> {
  try {
    await call.waitForUserMessage()
    const { ports, registered, webSearchAvailable } = call.host
    if (
      !registered.webSearchRegistered ||
      !webSearchAvailable ||
      !ports.webSearchAdapter ||
      !call.matchesNamespacedTool
    ) {
      throw webToolError('WEB_SEARCH_COMPATIBILITY')
    }
    if (!(await call.isOwnerSignedIn())) throw accountChanged()
    // The sign-in check is a wait, so the turn is checked once more before anything is sent.
    call.fence.check()
    const result = await ports.webSearchAdapter.execute(call.params.tool, call.params.arguments, call.context)
    // A result that comes in after the turn went stale is dropped: the throw lands in the `catch`
    // below.
    call.fence.check()
    return toolResult(true, result)
  } catch (error) {
    // The text of any other failure could name an address of the service.
    return adapterFailure(error instanceof DesktopError ? error : undefined, 'WEB_SEARCH_FAILED', '联网搜索未完成。')
  }
}
