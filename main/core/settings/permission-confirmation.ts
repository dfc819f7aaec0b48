import type { ExecutionPermission } from '../../../common/settings/index.ts'
import type { Dialogs } from '../../../shell/index.ts'

export type WidePermission = Exclude<ExecutionPermission, 'workspace'>

const questions = {
  full: {
    title: '默认完全访问',
    message: '允许新会话默认使用完全访问？',
    detail:
      '智能体将无需逐次批准即可访问本机文件、执行命令及使用网络。已有会话不变；网页操作仍受网页工具开关和敏感操作确认约束。',
    buttons: ['取消', '允许完全访问'],
  },
  full_control: {
    title: '默认完全控制',
    message: '允许新会话默认使用完全控制？',
    detail: '智能体将获得本机完全访问，并免除网页提交、上传等逐次确认。登录验证、HITL 与 VL 沙盒独立授权不变。',
    buttons: ['取消', '允许完全控制'],
  },
}

/** Asked in a box of the shell, so that no script of the page can give the answer. Enter and Escape refuse. */
export async function confirmDefaultPermission(dialogs: Dialogs, permission: WidePermission): Promise<boolean> {
  return (await dialogs.showMessageBox({ type: 'warning', ...questions[permission], defaultId: 0, cancelId: 0 })) === 1
}
