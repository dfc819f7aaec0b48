/*
 * Reads the tree of a cloud session's sub-agents over and over, and with it the newest page of the
 * conversation that is open in the panel. Choosing another agent restarts the reading, so its
 * conversation needn't wait for the next round. Older pages are fetched on request and joined to
 * the same run of items, which is why each answer is checked against the state as it is when it
 * arrives. A failure sets an error and leaves the tree and conversations in place.
 */
import type { AgentTreeView, ConversationState } from '../../../common/conversation/index.ts'
import type { AgentHistoryPage, RemoteQuery } from '../../../common/remote/index.ts'
import type { WorkbenchRequest } from '../../../common/workbench/index.ts'
import { failureText } from '../../../lib/pure/text/message-of.ts'
import { keepUnchanged, LatestRun, Store } from '../../base/index.ts'
import { type CloudSessionTarget, pollCloudQuery } from '../client/index.ts'
import { type ItemRun, withNewestPage, withOlderPage } from './item-run.ts'
import { readRepeatedly } from './read-repeatedly.ts'

/**
 * The run holds the items to show, which may span many pages. The items inside state are those of
 * the last newest page, and panelTreeOf replaces them.
 */
interface AgentThread {
  state: ConversationState
  run: ItemRun
}

export interface AgentsState {
  tree?: AgentTreeView
  threads: Partial<Record<string, AgentThread>>
  selectedThreadId: string | null
  open: boolean
  error: string
}

const runIn = ({ state, next_cursor }: AgentHistoryPage): ItemRun => ({ items: state.items, cursor: next_cursor })

/** The sub-agents of one cloud session, and the conversation of the one that is looked at. It can only look. */
export class AgentTreeStore extends Store<AgentsState> {
  private readonly runs = new LatestRun(this.signal)
  private isEnabled = false

  constructor(
    private readonly revision: number,
    private readonly target: CloudSessionTarget,
  ) {
    super({ threads: {}, selectedThreadId: null, open: false, error: '' })
  }

  enable(isEnabled: boolean): void {
    // Without this check, being told the same thing again would break off a read in progress.
    if (isEnabled === this.isEnabled) return
    this.isEnabled = isEnabled
    this.restart()
  }

  restart(): void {
    this.runs.abort()
    // A session that has no id yet has nothing to ask for. The abort above still ends an earlier
    // reading.
    if (!this.isEnabled || !this.target.sessionId) return
    readRepeatedly(this.runs, {
      pass: signal => this.pass(signal),
      onFailure: failure => this.set({ error: failureText(failure, '子任务记录暂不可用') }),
      pauseMs: { visible: 5000, hidden: 15_000 },
    })
  }

  readonly select = async (threadId: string): Promise<void> => {
    if (!this.state.tree?.nodes.some(node => node.threadId === threadId)) throw new Error('子任务归属尚未同步')
    // The choice has to be in the state before the restart, because pass reads it from there.
    this.set({ selectedThreadId: threadId, open: true })
    this.restart()
  }

  close(): void {
    // The selection and its items stay. While the panel is closed, pass reads the tree alone.
    this.set({ open: false })
  }

  async act(request: WorkbenchRequest): Promise<void> {
    if (request.kind === 'agentHistory') return this.loadOlder(request.threadId)
    if (request.kind !== 'agentView') throw new Error('子任务面板只支持查看')
    if (request.threadId === this.state.selectedThreadId) return
    this.set({ selectedThreadId: request.threadId })
    this.restart()
  }

  private async pass(signal: AbortSignal): Promise<void> {
    const tree = await this.query<AgentTreeView>({ kind: 'agents' }, signal)
    // A tree of another root is dropped whole: neither the shown tree nor the error changes.
    if (tree.rootThreadId !== this.target.sessionId) return
    const { open, selectedThreadId } = this.state
    // A selected agent that is gone from the new tree isn't read any more, though its thread stays
    // in the state.
    const watched = open && tree.nodes.find(({ threadId }) => threadId === selectedThreadId)?.threadId
    if (watched) {
      const page = await this.query<AgentHistoryPage>({ kind: 'agent.history', thread_id: watched }, signal)
      // Taken after the query, since loadOlder may have lengthened the run in the meantime. If
      // withNewestPage gives no joined run, the thread starts afresh from this page.
      const held = this.state.threads[watched]?.run
      this.keepThread(watched, { state: page.state, run: (held && withNewestPage(held, runIn(page))) ?? runIn(page) })
    }
    // The state is asked for open again, so that a panel closed during the queries stays closed. A
    // tree without sub-agents closes it too.
    this.set({ tree: keepUnchanged(this.state.tree, tree), error: '', open: this.state.open && hasSubAgents(tree) })
  }

  private async loadOlder(threadId: string): Promise<void> {
    const cursor = this.state.threads[threadId]?.run.cursor
    if (!cursor) return
    // This uses the store's own signal, so a restart of the repeated reading doesn't break off the
    // request.
    const page = await this.query<AgentHistoryPage>({ kind: 'agent.history', thread_id: threadId, cursor }, this.signal)
    const thread = this.state.threads[threadId]
    // The page fits just the run it was asked for. After two quick requests with the same cursor,
    // the first answer moves the cursor on and the second is dropped. The same goes for a run that
    // a pass has begun afresh.
    if (thread?.run.cursor === cursor)
      this.keepThread(threadId, { ...thread, run: withOlderPage(thread.run, runIn(page)) })
  }

  private keepThread(threadId: string, thread: AgentThread): void {
    const { threads } = this.state
    this.set({ threads: keepUnchanged(threads, { ...threads, [threadId]: thread }) })
  }

  private async query<Answer>(query: RemoteQuery, signal: AbortSignal): Promise<Answer> {
    const answer = await pollCloudQuery<Answer>(this.revision, this.target, query, signal)
    // An answer that arrives after the abort must not reach the state, where it could overwrite
    // that of a newer run.
    signal.throwIfAborted()
    return answer
  }
}

export function hasSubAgents(tree: AgentTreeView | undefined): boolean {
  // The session itself may be among the nodes and doesn't count: a tree with just its root gives
  // false.
  return tree?.nodes.some(({ threadId }) => threadId !== tree.rootThreadId) ?? false
}

/** The tree as a local session's panel gets it. */
export function panelTreeOf({ tree, threads, selectedThreadId, error }: AgentsState): AgentTreeView | undefined {
  if (!tree) return undefined
  const selected = threads[selectedThreadId ?? '']
  const hasMoreHistory = Boolean(selected?.run.cursor)
  return {
    ...tree,
    error: error || tree.error,
    nodes: tree.nodes.map(node => (node.threadId === selectedThreadId ? { ...node, hasMoreHistory } : node)),
    selectedThreadId,
    selectedState: selected ? { ...selected.state, items: selected.run.items } : null,
  }
}
