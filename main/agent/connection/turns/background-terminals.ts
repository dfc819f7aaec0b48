/*
 * Asks the runtime to clean up a thread's background commands, then lists and terminates what
 * remains until a list comes back empty. The requests pass through one fence, tied to the client
 * and thread id that were current at the beginning. If the runtime reports the thread as unloaded,
 * the list of loaded threads decides whether that counts as success. Other doubts end in an error.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import { Fence } from '../../../../common/fence.ts'
import { isTextBetween } from '../../../../lib/pure/records.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import { RuntimeRpcError } from '../../runtime-errors.ts'
import type { ConnectionContext } from '../context.ts'

const rounds = 20
const searchedPages = 64

const isId = (value: unknown): value is string => isTextBetween(value, 1, Number.POSITIVE_INFINITY)

export const stopUnconfirmed = (message: string) => new DesktopError('TASK_STOP_UNCONFIRMED', message)

/** Ends the commands that the thread has left running, and fails unless the runtime confirms that none is left. */
export async function cleanBackgroundTerminals(context: ConnectionContext, timeoutMs = 5000): Promise<void> {
  const { client } = context
  const { threadId } = context.state
  if (!client || !threadId) return
  // Passed as a function, so that the fence can read the current client and thread again later.
  const readMarks = () => [context.client, context.state.threadId]
  const fence = new Fence(readMarks, 'TASK_STOP_UNCONFIRMED', '执行上下文已变化，停止结果尚未确认。')
  const ask: RuntimeClient['request'] = (method, params) => fence.after(client.request(method, params, timeoutMs))
  try {
    await endTerminals(ask, threadId)
  } catch (error) {
    // An error about another thread proves nothing about this one.
    const mayBeUnloaded = error instanceof RuntimeRpcError && error.unloadedThreadId === threadId
    if (!mayBeUnloaded || !(await isSurelyUnloaded(ask, threadId))) throw error
  }
}

async function endTerminals(ask: RuntimeClient['request'], threadId: string): Promise<void> {
  await ask('thread/backgroundTerminals/clean', { threadId })
  for (let round = 0; round < rounds; round++) {
    const { data, nextCursor } = await ask('thread/backgroundTerminals/list', { threadId, limit: 100 })
    if (!Array.isArray(data) || !data.every(terminal => isId(terminal?.processId))) {
      throw stopUnconfirmed('后台终端状态未确认，请稍后重试。')
    }
    // An empty page that still has a cursor is not the end, and costs another round.
    if (data.length === 0 && !nextCursor) return
    // Each round lists from the beginning. If 250 terminals end at once, the rounds take 100, 100
    // and 50, and the fourth finds none.
    for (const { processId } of data) await ask('thread/backgroundTerminals/terminate', { threadId, processId })
  }
  throw stopUnconfirmed('后台终端仍在停止，请稍后核对。')
}

/** Nothing runs for a thread that isn't loaded. */
async function isSurelyUnloaded(ask: RuntimeClient['request'], threadId: string): Promise<boolean> {
  const cursors: string[] = []
  // At most 64 pages of 100 are read, so 6400 ids. A longer list leaves the thread in doubt.
  while (cursors.length < searchedPages) {
    const { data, nextCursor } = await ask('thread/loaded/list', { cursor: cursors.at(-1) ?? null, limit: 100 })
    if (!Array.isArray(data) || !data.every(isId) || data.includes(threadId)) return false
    // Only an explicit null ends the list. A missing cursor, or one seen before, proves nothing.
    if (nextCursor === null) return true
    if (!isId(nextCursor) || cursors.includes(nextCursor)) return false
    cursors.push(nextCursor)
  }
  return false
}
