/*
 * Runs one sandbox call through the host's adapter. Beyond the usual context, the adapter receives
 * the local project and a way to ask the user, since some calls need consent while they run. A
 * session routed through the server is turned away first, whatever tools it has registered.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { adapterFailure, boundedSuccess } from '../adapter-result.ts'
import type { ToolCall } from '../tool-call.ts'

export async function serveSandboxCall(call: ToolCall): Promise<DynamicToolResult> {
  const { ports, registered, serverRouted, projectId, state, approvals } = call.host
  try {
    if (serverRouted) throw new DesktopError('SANDBOX_MAINTENANCE', '沙盒维护中。')
    if (!registered.sandboxRegistered || !ports.sandboxAdapter || !projectId || !call.matchesPlainTool) {
      throw new DesktopError('SANDBOX_COMPATIBILITY', '当前会话不支持此沙盒工具调用。')
    }
    const result = await ports.sandboxAdapter.execute(call.params.tool, call.params.arguments, {
      ...call.context,
      localProjectId: projectId,
      workspace: state.workspace?.path,
      async approve(detail) {
        // Keeps a stopped turn from opening a new question. The ID is built from the request, so
        // request 1 asks as `sandbox:1`.
        call.fence.check()
        return approvals.askAboutSandbox(`sandbox:${call.requestId}`, detail)
      },
    })
    call.fence.check()
    return boundedSuccess(result, '结果超过显示上限，请缩小查询范围或逐项查询。')
  } catch (error) {
    return adapterFailure(error, 'SANDBOX_FAILED', '沙盒操作未成功。')
  }
}
