/*
 * Tells whether a session is at rest, and throws if it isn't. What is known here is asked first:
 * the runtime state, the agent tree and background work. Only then are the descendant threads read
 * page by page, which also finds those that no open session shows.
 */
import { isOccupied } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isBusyStatus } from '../../../common/workbench/index.ts'
import { threadPages } from '../catalog/listings.ts'
import type { SessionContext } from '../session-context.ts'

/** Fails unless the session and everything that it started are at rest. */
export async function assertIdle(context: SessionContext, sessionId: string): Promise<void> {
  if (await context.fence().after(isBusyHere(context, sessionId))) {
    throw new DesktopError('BUSY', '请先停止该会话及关联执行，确认结束后重试。')
  }
  for await (const threads of threadPages(context, { ancestorThreadId: sessionId })) {
    // An active turn counts as busy even if the status doesn't say so.
    if (threads.some(({ status, activeTurnId }) => isBusyStatus(status.type) || activeTurnId)) {
      throw new DesktopError('BUSY', '关联执行仍在运行，请先停止。')
    }
  }
}

/** Whether the root agent of an open session executes or waits. */
export function isExecuting({ runtimes }: SessionContext, sessionId: string): boolean {
  // A session without a runtime isn't executing.
  const state = runtimes.get(sessionId)?.state
  return state !== undefined && isOccupied(state)
}

/**
 * A sub-agent that waits for input counts as busy, whatever its status.
 */
export function hasBusySubAgent(context: SessionContext, sessionId: string): boolean {
  const nodes = context.agentTreeOf(sessionId)?.nodes ?? []
  return nodes.some(({ status, waitingInput }) => waitingInput || isBusyStatus(status))
}

async function isBusyHere(context: SessionContext, sessionId: string): Promise<boolean> {
  if (isExecuting(context, sessionId) || hasBusySubAgent(context, sessionId)) return true
  // A tree with an error can't vouch for its nodes, so it counts as busy.
  if (context.agentTreeOf(sessionId)?.error) return true
  return (await context.runtimes.get(sessionId)?.developmentBackgroundBusy()) ?? false
}
