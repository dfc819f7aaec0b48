/*
 * Gets a thread ready for the next turn, by resuming the connection's own or by starting a new
 * one. Resuming reads the thread first, recalls its tool records and refuses it if they bring a
 * notice. Only a thread that turns out never to have started falls through to creation; other
 * failures reach the caller. The caller's check runs after the slow steps, so that a cancelled
 * start goes no further.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import type { RuntimeThread, ThreadPermissions } from '../../../../common/runtime/index.ts'
import type { RuntimeClient } from '../../runtime-client.ts'
import type { ConnectionContext } from '../context.ts'
import {
  invalidThread,
  isPaginated,
  isUnstartedThread,
  longRequestMs,
  newestTurnPage,
  readThread,
} from '../threads/thread-queries.ts'
import type { ThreadSetup } from '../threads/thread-setup.ts'
import { registeredToolsOf, writeToolRecords } from '../threads/tool-records.ts'

interface ThreadRequest {
  context: ConnectionContext
  setup: ThreadSetup
  client: RuntimeClient
  permissions: ThreadPermissions
  /** Throws once the start is no longer wanted. */
  check(): void
}

/** Returns the id of a thread that can take a turn: the connection's own, or a new one if that never had any. */
export async function readyThread(request: ThreadRequest): Promise<string> {
  const { context, check } = request
  const { threadId } = context.state
  const usesSandbox = await isSandboxEnabled(context)
  const resumed = threadId && (await resumeThread(request, threadId))
  // The start may have been cancelled during the resume. Without this, a new thread could be made
  // for nobody.
  check()
  if (!resumed) return createThread(request, usesSandbox)
  // A thread that was just created never gets here, since its tools were chosen with the sandbox
  // setting in view.
  if (usesSandbox && !context.registered.sandboxRegistered) {
    const message = '此历史会话未注册兼容的 VL 沙盒工具，请新建会话；原会话仍可关闭沙盒后继续本地任务。'
    throw new DesktopError('SANDBOX_COMPATIBILITY', message)
  }
  return resumed
}

async function isSandboxEnabled({ runningModel, dependencies }: ConnectionContext): Promise<boolean> {
  const { projectId, sandboxAdapter } = dependencies
  // Without a project or an adapter there are no settings to ask for, and a server-routed model
  // rules the sandbox out.
  if (runningModel.serverRouted || !projectId || !sandboxAdapter) return false
  return (await sandboxAdapter.settings(projectId)).enabled
}

async function resumeThread({ context, setup, client, permissions }: ThreadRequest, threadId: string) {
  const thread = await readThread(client, threadId)
  const { records, notice } = await setup.recall(thread)
  // Thrown before the resume request, so the runtime is never asked to load such a thread.
  if (notice) throw new DesktopError('HISTORY_TOOLS_RETIRED', notice)
  const params = {
    threadId,
    cwd: context.state.workspace?.path,
    ...setup.threadFields(records),
    ...permissions,
    excludeTurns: true,
    initialTurnsPage: isPaginated(thread) ? newestTurnPage : undefined,
  }
  try {
    return idOf(await client.request('thread/resume', params))
  } catch (error) {
    // Undefined tells readyThread to create a thread. An error on a thread with history must not
    // do so, or the conversation would go on without its past.
    if (!(await isUnstartedThread(context, client, threadId, error))) throw error
    return undefined
  }
}

async function createThread({ context, setup, client, permissions, check }: ThreadRequest, usesSandbox: boolean) {
  const { records, dynamicTools } = setup.toolsOfNewThread(usesSandbox)
  const params = {
    cwd: context.state.workspace?.path,
    ...setup.threadFields(records),
    ...permissions,
    projectId: context.dependencies.projectId ?? null,
    historyMode: 'paginated' as const,
    experimentalRawEvents: context.runningModel.searchEnabled,
    dynamicTools,
  }
  const threadId = idOf(await client.request('thread/start', params, longRequestMs))
  // Written before the check: the runtime has the thread by now, so its records are stored even if
  // the start is cancelled.
  await writeToolRecords(context.home, threadId, records)
  check()
  // Set only after the check, so a cancelled start does not change which tools the connection
  // counts as registered.
  context.registered = registeredToolsOf(records, context.isMultiAgent)
  return threadId
}

function idOf(answer: { thread?: RuntimeThread } | undefined): string {
  if (!answer?.thread?.id) throw invalidThread('会话创建未完成，请重试。')
  return answer.thread.id
}
