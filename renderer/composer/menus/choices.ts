/*
 * Holds the options of the composer's menus, with the texts that describe them.
 */
import type { AgentEffort, ExecutionPermission } from '../../../common/settings/index.ts'

export { normalizeAgentEffort as normalizeReasoningEffort } from '../../../common/settings/index.ts'

export interface Choice<Value extends string> {
  value: Value
  label: string
  description: string
}

/**
 * These carry `name` where `Choice` has `label`, so they need converting before a `ChoiceMenu` can
 * take them.
 */
export const localPermissionModes: readonly { value: ExecutionPermission; name: string; description: string }[] = [
  { value: 'workspace', name: '请求批准', description: '限制在工作区，越界操作按运行时规则申请批准。' },
  { value: 'full', name: '完全访问', description: '允许本机文件、命令及网络访问；仍受系统和远端权限约束。' },
  { value: 'full_control', name: '完全控制', description: '网页操作免逐次确认；登录验证、HITL 和独立授权保持不变。' },
]

/**
 * The label 完全访问 is `workspace_auto` here but `full` in the local list, so compare values, not
 * labels.
 */
export const cloudPermissionModes: readonly Choice<'workspace' | 'workspace_auto' | 'read_only'>[] = [
  { value: 'workspace', label: '请求批准', description: '限制在云端项目中，越界操作按运行时规则申请批准' },
  { value: 'workspace_auto', label: '完全访问', description: '在云端项目内自动执行，无需逐次批准；仍受隔离环境限制' },
  { value: 'read_only', label: '只读', description: '查看和分析文件，不修改项目' },
]

/**
 * `EffortMenu` shows them in this order.
 */
export const reasoningEfforts: readonly Choice<AgentEffort>[] = [
  { value: 'low', label: '低', description: '较少推理，更快响应' },
  { value: 'medium', label: '中', description: '平衡推理深度与响应速度' },
  { value: 'high', label: '高', description: '深入推理，适合复杂任务' },
]
