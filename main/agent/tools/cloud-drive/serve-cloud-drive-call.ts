/*
 * Runs one cloud drive call through the host's adapter and turns every outcome, thrown errors
 * included, into a tool result. It refuses a session that lacks the tools before the adapter is
 * touched.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { DynamicToolResult } from '../../../../common/runtime/index.ts'
import { adapterFailure, boundedSuccess } from '../adapter-result.ts'
import type { ToolCall } from '../tool-call.ts'

export async function serveCloudDriveCall(call: ToolCall): Promise<DynamicToolResult> {
  const { ports, registered } = call.host
  try {
    if (!registered.cloudDriveRegistered || !ports.cloudDriveAdapter || !call.matchesNamespacedTool) {
      throw new DesktopError('CLOUD_DRIVE_COMPATIBILITY', '当前会话不支持云盘智能体工具，请新建会话。')
    }
    const result = await ports.cloudDriveAdapter.execute(call.params.tool, call.params.arguments, call.context)
    // The turn may have been stopped while the adapter worked; checking after the await keeps a
    // late result from being answered as a success.
    call.fence.check()
    return boundedSuccess(result, '云盘结果超过显示上限，请缩小范围或先物化文件夹。')
  } catch (error) {
    return adapterFailure(error, 'CLOUD_DRIVE_FAILED', '云盘操作未完成。')
  }
}
