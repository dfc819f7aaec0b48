/*
 * Holds the requests, time limits and small checks that opening, picking and reading threads
 * share. The longest part decides whether a thread never had a turn, going from cheap evidence to
 * costly: the error of the failed resume, the thread's own fields, its two lists, and at last the
 * databases under `home`.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { Page, RuntimeThread } from '../../../../common/runtime/index.ts'
import { isNeverStartedThread } from '../../databases/never-started.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import { RuntimeRpcError } from '../../runtime-errors.ts'
import type { ConnectionContext } from '../context.ts'

/** For requests that may carry much history. */
export const longRequestMs = 60_000
/** For a recovery's questions, which are asked again anyway. */
export const shortRequestMs = 10_000

/**
 * One turn from the newest end, without its items: enough to see whether a thread has a turn and
 * how the last one stands.
 */
export const newestTurnPage = { limit: 1, sortDirection: 'desc', itemsView: 'notLoaded' } as const

export const invalidThread = (message: string) => new DesktopError('INVALID_THREAD', message)

export const isPaginated = (thread: RuntimeThread): boolean => thread.historyMode === 'paginated'

export async function readThread(client: RuntimeClient, threadId: string, timeoutMs?: number): Promise<RuntimeThread> {
  return (await client.request('thread/read', { threadId, includeTurns: false }, timeoutMs)).thread
}

export async function readWholeThread(client: RuntimeClient, threadId: string): Promise<RuntimeThread> {
  return (await client.request('thread/read', { threadId, includeTurns: true }, longRequestMs)).thread
}

export async function agentCapabilities(client: RuntimeClient): Promise<void> {
  const { protocolVersion, observesChildren, controlOperations } = await client.request('agent/capabilities/read', {})
  // All three operations are needed. A runtime that reports no list at all counts as having none
  // of them.
  const controlsAll = (['message', 'followup', 'interrupt'] as const).every(name => controlOperations?.includes(name))
  if (protocolVersion !== 1 || observesChildren !== true || !controlsAll) {
    throw new DesktopError('AGENT_RUNTIME_REQUIRED', '当前运行时尚不支持完整协同处理，请更新客户端。')
  }
}

/** Whether a resume has failed only because the thread never had a turn. */
export async function isUnstartedThread(
  context: ConnectionContext,
  client: RuntimeClient,
  threadId: string,
  error: unknown,
): Promise<boolean> {
  // The id must match too: a missing rollout of some other thread says nothing about this one.
  const lacksRollout = error instanceof RuntimeRpcError && error.missingRolloutThreadId === threadId
  return lacksRollout && confirmUnstartedThread(context, client, threadId)
}

export async function confirmUnstartedThread(
  { home, state }: ConnectionContext,
  client: RuntimeClient,
  threadId: string,
): Promise<boolean> {
  const workspace = state.workspace?.path ?? ''
  // An empty page with a cursor may have more behind it, so both signs are required.
  const isEmpty = ({ data, nextCursor }: Page<unknown>) => data?.length === 0 && nextCursor === null
  try {
    const thread = await readThread(client, threadId)
    const isOurs = thread.id === threadId && thread.cwd === workspace && isPaginated(thread)
    // Activity, a preview, an origin in a fork or a parent each speak for a past, and one of them
    // is enough to answer no without reading the lists.
    const isUsed = thread.status?.type === 'active' || thread.preview || thread.forkedFromId || thread.parentThreadId
    if (!isOurs || isUsed) return false
    return (
      isEmpty(await client.request('thread/turns/list', { threadId, ...newestTurnPage })) &&
      isEmpty(await client.request('thread/items/list', { threadId, limit: 1, sortDirection: 'desc' }))
    )
  } catch (error) {
    // Only when the runtime lacks the history source of this very thread do the databases decide.
    // Any other failure is thrown, so that a timeout is never taken for an empty thread.
    if (!(error instanceof RuntimeRpcError) || error.missingHistorySourceThreadId !== threadId) throw error
    return isNeverStartedThread(home, threadId, workspace)
  }
}
