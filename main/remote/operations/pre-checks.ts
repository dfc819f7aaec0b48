/*
 * Checks the subagent count and the permission of an operation against the scope of the device,
 * and throws at the first that doesn't fit.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { RemoteScope, RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import { isSubagentLimit } from '../../../common/settings/index.ts'

export const isFullAccess = (permission: unknown) => permission === 'full' || permission === 'full_control'

/** Made before an operation is queued, so that its refusal touches nothing. */
export function checkExecutionOptions(operation: RemoteWorkspaceOperation, { cloud, plan }: RemoteScope): void {
  const { kind, permission, permission_confirmed: confirmed, max_concurrent_subagents: subagents } = operation
  // Leaving the count out is fine anywhere. A count of 5 is refused on a desktop, and 21 even for
  // a new cloud session.
  if (subagents !== undefined && !(cloud && kind === 'session.create' && isSubagentLimit(subagents))) {
    throw invalidInput('子智能体数量仅可在新建云端会话时设置为 1–20 的整数。')
  }
  if (!isFullAccess(permission)) {
    // Without full access even a `false` confirmation is refused: the field must be absent.
    if (confirmed !== undefined) throw invalidInput('权限确认与执行配置不匹配。')
    return
  }
  if (cloud || plan || kind !== 'session.send') throw invalidInput('完全访问和完全控制仅适用于本地电脑会话。')
  if (confirmed !== true) throw new DesktopError('CONFIRM_REQUIRED', '请先确认本机执行权限。')
}
