/*
 * Lists the threads of the current workspace and shows one of them, or an empty one. Starting anew
 * and resuming both run in the context's `exclusive` and stop the work under way before the state
 * is changed. Listing comes first: a thread can be resumed only if the last listing named it and
 * the workspace is still the same.
 */
import type { ThreadHistoryEntry } from '../../../../common/agent/index.ts'
import type { ConversationState } from '../../../../common/conversation/index.ts'
import { clipItemText } from '../../display/item-text.ts'
import type { ConnectionContext } from '../context.ts'
import type { RuntimeConnector } from '../runtime/runtime-connector.ts'
import { loadingCancelled, type ThreadHistory } from './thread-history.ts'
import { invalidThread, readWholeThread } from './thread-queries.ts'

interface ThreadPickerDependencies {
  context: ConnectionContext
  connector: RuntimeConnector
  history: ThreadHistory
}

/** For a connection that belongs to no session: it chooses among the threads of its folder by itself. */
export class ThreadPicker {
  /**
   * What `history` returned last, and for which folder. It starts empty, so `resume` refuses every
   * id until a listing has been made.
   */
  private listed = { workspace: '', ids: new Set<unknown>() }

  constructor(private readonly dependencies: ThreadPickerDependencies) {}

  newThread(): Promise<ConversationState> {
    const { context, history } = this.dependencies
    return context.exclusive(async () => {
      await context.guard()
      await context.untilClosed().after(context.stop())
      await context.initializePermission()
      history.showThread(null)
      context.changed()
      return context.state
    })
  }

  async history(): Promise<ThreadHistoryEntry[]> {
    const { context, connector } = this.dependencies
    await context.guard()
    const client = await connector.connect()
    const cwd = context.state.workspace?.path
    if (!cwd) return []
    const { data } = await context.scope().after(client.request('thread/list', { cwd, limit: 100 }))
    const entries = data
      .filter(thread => thread.cwd === cwd)
      .map(({ id, preview }) => ({ id: clipItemText(id), preview: clipItemText(preview) || '未命名任务' }))
    this.listed = { workspace: cwd, ids: new Set(entries.map(({ id }) => id)) }
    return entries
  }

  /** Only shows the thread. The runtime resumes it with the next turn. */
  resume(threadId: unknown): Promise<ConversationState> {
    const { context, connector, history } = this.dependencies
    return context.exclusive(async () => {
      await context.guard()
      const { workspace, ids } = this.listed
      // The folder is compared as well as the id, since a listing made before a change of
      // workspace must not open a thread in the new one.
      if (typeof threadId !== 'string' || !ids.has(threadId) || workspace !== context.state.workspace?.path) {
        throw invalidThread('请从当前工作区历史中选择任务。')
      }
      await context.untilClosed().after(context.stop())
      const thread = await context.scope().after(connector.connect().then(client => readWholeThread(client, threadId)))
      // Checked on the thread itself, before `showThread` clears what is on display.
      if (thread.cwd !== workspace) throw invalidThread('历史不属于当前工作区。')
      if (context.dependencies.newSessionPermission) context.permission = 'workspace'
      history.showThread(threadId)
      // The fence is taken after `showThread` and so belongs to the new thread. All turns come at
      // once here, without cursors.
      await history.addWholeTurns(thread.turns, context.threadScope(loadingCancelled))
      context.changed()
      return context.state
    })
  }

  close(): void {
    // Forgetting the ids makes `resume` refuse them until `history` lists again.
    this.listed.ids.clear()
  }
}
