/*
 * Answers the requests that start, resume, copy and unload threads. They combine two kinds of
 * state: the store, which lasts, and the set of loaded ids in this process. Start, resume and fork
 * write to the store first and add the id after that, so a request that throws on the way loads
 * nothing. Unsubscribe takes ids out of the set and does not delete the stored threads.
 */
import { type DynamicTool, noRolloutText } from '../../common/runtime/index.ts'
import type { AgentTree } from '../agents/agent-tree.ts'
import type { Core } from '../core.ts'
import type { RequestHandlers } from '../extension.ts'
import type { ClientTool } from '../store/threads.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import { RpcError } from '../wire/rpc-error.ts'
import { copyThread } from './copy.ts'
import { factsOf, type LoadedThreads } from './loaded-threads.ts'
import { applySettings, defaultSettings, withResolvedRoots } from './settings.ts'
import { recordOf, recordWithTurnsOf } from './thread-record.ts'

/** The requests that load a thread into this process, or let go of it. */
export function threadRequests(core: Core, loaded: LoadedThreads, agents: AgentTree): RequestHandlers {
  const { store, clock, connection, config } = core

  return {
    'thread/start': async params => {
      const cwd = params.cwd ?? process.cwd()
      const settings = applySettings(
        { ...defaultSettings, reportsRawItems: params.experimentalRawEvents ?? false },
        params,
      )
      const thread = {
        id: timeOrderedId(clock.now()),
        projectId: params.projectId ? store.projects.read(params.projectId).id : null,
        cwd,
        name: null,
        parentThreadId: null,
        agentPath: null,
        forkedFromId: null,
        settings: withResolvedRoots(settings, cwd, config),
      }
      // Comes before the thread is created: if an extension's preparation fails, nothing has been
      // stored or announced.
      await loaded.prepare(factsOf(thread))
      const record = recordOf(core, store.threads.create(thread, flatten(params.dynamicTools ?? [])))
      loaded.add(thread.id)
      connection.notify('thread/started', { threadId: thread.id, thread: record })
      return { thread: record }
    },

    'thread/resume': params => {
      const { threadId, initialTurnsPage } = params
      // The client then makes the thread anew, with the tools of the day.
      if (!store.turns.latest(threadId)) throw new RpcError(noRolloutText + threadId)
      const stored = store.threads.read(threadId)
      const cwd = params.cwd ?? stored.cwd
      const settings = applySettings(stored.settings, params)
      // Saves the merged settings, so what a resume changes also holds for later ones. The read
      // below must come after it to show them.
      store.threads.configure(threadId, cwd, withResolvedRoots(settings, cwd, config))
      loaded.add(threadId)
      // Runs after this handler has returned, not in the middle of it.
      setImmediate(() => connection.repeatQuestions(threadId))
      return {
        thread: (params.excludeTurns ? recordOf : recordWithTurnsOf)(core, store.threads.read(threadId)),
        ...(initialTurnsPage && { initialTurnsPage: store.turns.list(threadId, initialTurnsPage) }),
      }
    },

    'thread/fork': params => {
      const copy = copyThread(core, params)
      // Only the copied root is added here; its copied sub-agents are stored without being loaded.
      loaded.add(copy.id)
      return { thread: (params.excludeTurns ? recordOf : recordWithTurnsOf)(core, copy) }
    },
    'thread/forkReceipt/read': ({ operationId }) => store.copies.readReceipt(operationId),

    'thread/unsubscribe': async ({ threadId }) => {
      if (!loaded.has(threadId)) return { status: 'notLoaded' }
      // The interrupt is awaited before anything is released, and sub-agents are unloaded before
      // their parent. Those that aren't loaded are skipped by unload.
      await agents.interrupt(threadId)
      await Promise.all(store.threads.childrenOf(threadId).map(child => loaded.unload(child.id)))
      await loaded.unload(threadId)
      return { status: 'unsubscribed' }
    },
    'thread/loaded/list': params => loaded.list(params),
  }
}

/**
 * A namespace with three tools becomes three entries, each carrying the namespace's name and
 * description. One without tools yields nothing.
 */
function flatten(tools: DynamicTool[]): ClientTool[] {
  return tools.flatMap(tool => {
    if (tool.type === 'function') return [tool]
    const namespace = { name: tool.name, description: tool.description }
    return tool.tools.map(member => ({ ...member, namespace }))
  })
}
