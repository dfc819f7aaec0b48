/*
 * Serves requests about the sub-agents of the selected main task. withTree looks up the connection
 * and its tree, runs the handler on them, and then checks that the account and the connection are
 * still the same. As that check comes last, it doesn't undo what the handler did, but keeps the
 * request from succeeding for a task that has changed.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { SessionContext } from '../session-context.ts'
import type { Commands } from './kind-handlers.ts'

export const agentKinds = {
  agentView: (context, { sessionId, threadId, observed }) =>
    withTree(context, sessionId, async ({ tree }) => {
      if (typeof observed !== 'boolean' || (threadId !== null && typeof threadId !== 'string')) {
        throw invalidInput('无效操作。')
      }
      await tree.select(threadId, observed)
    }),

  agentHistory: (context, { sessionId, threadId }) =>
    withTree(context, sessionId, async ({ connection }) => {
      const child = await connection.childService(threadId)
      // Without a cursor the request ends quietly instead of failing.
      if (child.historyCursor) await child.moreHistory()
    }),
} satisfies Commands

function readOpenTree(context: SessionContext, sessionId: string) {
  // Being open isn't enough: a session that isn't the selected one is refused too.
  if (sessionId !== context.data.sessionId || context.archived) {
    throw new DesktopError('AGENT_STALE', '请先打开对应的主任务。')
  }
  const connection = context.runtimes.get(sessionId)
  if (!connection?.agentTree) throw new DesktopError('AGENT_UNAVAILABLE', '此任务未开启协同处理。')
  return { connection, tree: connection.agentTree }
}

async function withTree(
  context: SessionContext,
  sessionId: string,
  act: (open: ReturnType<typeof readOpenTree>) => Promise<void>,
): Promise<void> {
  const { owner } = context
  const open = readOpenTree(context, sessionId)
  await act(open)
  const signedIn = await context.localAuthorize()
  // Connections are compared by identity, so a new connection under the same session id counts as
  // a change.
  if (signedIn !== owner || context.owner !== owner || context.runtimes.get(sessionId) !== open.connection) {
    throw new DesktopError('ACCOUNT_CHANGED', '账号或任务已变更。')
  }
}
