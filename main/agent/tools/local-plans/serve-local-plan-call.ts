/*
 * Runs one plan call through the host's adapter, with the same sequence as the cloud drive calls:
 * refuse an unsupported session, execute, check the fence, bound the result. Errors from any of
 * these steps become a failed tool result.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { adapterFailure, boundedSuccess } from '../adapter-result.ts'
import type { ToolCall } from '../tool-call.ts'

export async function serveLocalPlanCall(call: ToolCall): Promise<DynamicToolResult> {
  const { ports, registered } = call.host
  try {
    if (!registered.localPlanRegistered || !ports.localPlanAdapter || !call.matchesNamespacedTool) {
      throw new DesktopError('LOCAL_PLAN_COMPATIBILITY', '当前会话不支持本机计划智能体工具，请新建会话。')
    }
    const result = await ports.localPlanAdapter.execute(call.params.tool, call.params.arguments, call.context)
    // Has to follow the await: a plan result that arrives after a stop must not count as a
    // success.
    call.fence.check()
    return boundedSuccess(result, '计划结果超过显示上限，请缩小查询范围。')
  } catch (error) {
    return adapterFailure(error, 'LOCAL_PLAN_FAILED', '本机计划操作未完成。')
  }
}
