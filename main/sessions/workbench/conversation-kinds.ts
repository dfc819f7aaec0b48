/*
 * Handles what the user does in a conversation: stopping, approving, reading history and answering
 * questions. The approval and history handlers ask the context for the session's runtime, whereas
 * actOnQuestion works only on the connection that is already shown and fails if there is none.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { stopNow } from '../open/stop-session.ts'
import type { SessionContext } from '../session-context.ts'
import type { Commands } from './kind-handlers.ts'

export const conversationKinds = {
  stop: (context, { sessionId }) => stopNow(context, sessionId),

  async approve(context, { sessionId, input }) {
    await (await context.getRuntime(sessionId)).approve(input)
  },

  async historyMore(context, { sessionId }) {
    const connection = await context.getRuntime(sessionId)
    if (connection.historyCursor) await connection.moreHistory()
  },

  async historyJump(context, { sessionId, id }) {
    // This is checked before the runtime is asked for, so a late jump for a session that the user
    // has left ends here.
    if (sessionId !== context.data.sessionId) throw new DesktopError('INVALID_THREAD', '会话已切换。')
    await (await context.getRuntime(sessionId)).jumpHistory(id)
  },
} satisfies Commands

export async function actOnQuestion(context: SessionContext, request: WorkbenchRequestOf<'hitl'>): Promise<void> {
  const { sessionId, action } = request
  if (action.operation === 'terminate') {
    throw new DesktopError('BROWSER_CONTROL_REQUIRED', '请使用当前网页任务的结束提问入口。')
  }
  if ('agentThreadId' in request) throw new DesktopError('AGENT_ROOT_ONLY', '请通过主对话处理答复。')
  // It is called before and after the wait for the account, and both calls must give the same
  // connection.
  const findShown = () =>
    context.data.sessionId === sessionId && !context.archived ? context.runtimes.get(sessionId) : undefined
  const connection = findShown()
  if (!connection) throw new Error('HITL_STALE')

  // Before any wait, so that a default that is due can't overtake the user.
  if (['interact', 'draft', 'submit'].includes(action.operation)) connection.hitl.touch(action.key)
  // The user may switch sessions or accounts during this wait. An answer must not reach a
  // connection other than the one it was meant for, even under the same session id.
  if ((await context.localAuthorize()) !== context.owner || findShown() !== connection) {
    throw new DesktopError('HITL_STALE', '会话已变更，请重新读取提问。')
  }
  await (action.operation === 'reconcile' ? connection.reconcileHitl(action.key) : connection.hitl.action(action))
}
