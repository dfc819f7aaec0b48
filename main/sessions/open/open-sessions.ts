import { hasCode } from '../../../common/errors/index.ts'
import type { SessionContext } from '../session-context.ts'

/** A session that can't be loaded shows why, in place of its conversation. Only a change of the account fails. */
export async function openSelectedSession(context: SessionContext): Promise<void> {
  const { sessionId } = context.data
  if (!sessionId) return
  const fence = context.fence('ACCOUNT_CHANGED', '账号已切换，请重新打开项目。')
  context.sessionLoadErrors.delete(sessionId)
  try {
    await context.getRuntime(sessionId)
  } catch (error) {
    await fence.checkAccount()
    const text = hasCode(error, 'MODEL_UNAVAILABLE')
      ? '此会话选择的模型当前不可用。草稿和历史已保留，请在输入框的模型菜单重新选择可用模型。'
      : '此会话暂时无法加载，草稿和待发送消息已保留。请重试，或选择其他会话。'
    context.sessionLoadErrors.set(sessionId, text)
    context.report(error)
  }
  fence.check()
}

export async function releaseSession(context: SessionContext, sessionId: string): Promise<void> {
  const connection = context.runtimes.get(sessionId)
  context.sessionLoadErrors.delete(sessionId)
  if (connection) await context.opener.release(connection)
}
