/*
 * Lists the execution permissions that a session can choose from, and asks the user before a wider
 * one is taken.
 */
import type { ExecutionPermission } from '../../../common/settings/index.ts'
import type { Choice } from '../menus/choices.ts'

export const sessionPermissionModes: readonly Choice<ExecutionPermission>[] = [
  { value: 'workspace', label: '请求批准', description: '限制在工作区，越界操作按运行时规则申请批准' },
  { value: 'full', label: '完全访问', description: '允许本机文件、命令及网络访问；仍受系统和远端权限约束' },
  { value: 'full_control', label: '完全控制', description: '网页操作免逐次确认；登录验证、用户询问和独立授权仍需处理' },
]

const questions = {
  full: '完全访问允许智能体读写本机文件和执行命令，不再请求本机操作批准。VL 远程沙盒仍保留独立授权。是否启用？',
  full_control:
    '完全控制包含本机完全访问，并免除网页提交、上传等操作的逐次确认。登录验证、HITL 和 VL 沙盒授权保持不变。是否启用？',
}

/**
 * `workspace` passes without a question. For the others the browser's dialog blocks until it is
 * answered, and Cancel gives false, upon which the footer sends no operation.
 */
export function confirmPermission(permission: ExecutionPermission): boolean {
  return permission === 'workspace' || window.confirm(questions[permission])
}
