/*
 * Reads a session's subagents for a remote client, either as one child's history or as the whole
 * tree. An open session that has a tree answers from memory. Otherwise the tree is put together
 * from stored threads: children are listed page by page, each is turned into a node with its
 * newest turn, and then the summary and symbols are added. The reads are bounded, and a list that
 * had to be cut says so in the result.
 */
import {
  type AgentTreeNode,
  type AgentTreeView,
  agentTreeStatus,
  type DisplayItem,
  sessionStateFromSnapshot,
} from '../../../common/conversation/index.ts'
import type { AgentHistoryPage, RemoteQuery } from '../../../common/remote/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { normalizeSubagentLimit } from '../../../common/settings/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { SubAgentSummaries } from '../../agent/index.ts'
import { fitsHandoff, listThreads, symbolTableOf, trimItemsForHandoff } from '../../sessions/index.ts'
import type { RemoteAccess, ScopedSession } from '../workspace/remote-access.ts'
import { childOf, isChildWaiting, readChild, rootOf } from './child-threads.ts'
import { readSession } from './read-session.ts'
import { newestTurns, readFittingPage, storedStatus } from './thread-page.ts'

/**
 * Bounds on one tree read: child nodes, pages of threads, runtime calls for the summary, and the
 * length of a node's preview.
 */
const limits = { nodes: 256, pages: 8, summaryRequests: 100, previewLength: 160 }

export async function readAgentHistory(
  access: RemoteAccess,
  session: ScopedSession,
  { thread_id, cursor }: RemoteQuery,
): Promise<AgentHistoryPage> {
  // The thread id comes from the query, so it is resolved against the session first, and the reads
  // below use the id of the child that was found.
  const child = await readChild(access, session, thread_id)
  const fits = (items: DisplayItem[]) => fitsHandoff(items, session.cwd)
  const page = await readFittingPage(access.context, child.id, { cursor }, fits)
  const { items, newestTurn, turnTimings, nextCursor } = page
  // The turn id is set only while the newest turn is in progress, so a finished child does not
  // look as if it had a turn to stop.
  const state = sessionStateFromSnapshot({
    session_id: child.id,
    status: storedStatus(child, newestTurn),
    turn_id: newestTurn?.status === 'inProgress' ? newestTurn.id : null,
    items: trimItemsForHandoff(items, session.cwd),
    turnTimings,
  })
  return { state, next_cursor: nextCursor }
}

export async function readAgentTree(access: RemoteAccess, session: ScopedSession): Promise<AgentTreeView> {
  const { data, runtimes } = access.context
  const { id } = session
  // The whole answer for a draft, which has no thread and so no children, and the base that the
  // stored tree fills in.
  const empty: AgentTreeView = {
    rootThreadId: id,
    connectionEpoch: 0,
    maxConcurrentSubagents: normalizeSubagentLimit(data.agentPolicies?.[id]?.maxConcurrentSubagents),
    nodes: [],
    selectedThreadId: null,
    selectedState: null,
    receipts: [],
    symbolsByThreadId: {},
    treeStatus: 'idle',
  }
  if (!session.thread) return empty
  const live = runtimes.get(id)?.agentTreeView()
  // The tree goes out with no thread selected, whatever is selected on this computer.
  if (live) return { ...live, selectedThreadId: null, selectedState: null }

  // A connection without a tree still has the newer state of the root. The stored history is read
  // when there is none.
  const root = runtimes.get(id)?.state ?? sessionStateFromSnapshot(await readSession(access, id))
  const { nodes, isCut } = await listChildren(access, session)
  // As an open session has them, so that they don't change places with each sign of life.
  nodes.sort((one, other) => one.agentPath.localeCompare(other.agentPath))
  return {
    ...empty,
    nodes,
    summary: await summarize(access, session),
    symbolsByThreadId: await symbolsOf(access, id, nodes),
    treeStatus: agentTreeStatus(root, nodes, isCut),
    ...(isCut && { error: '子任务较多，部分记录尚待同步' }),
  }
}

/**
 * Returns what it has with `isCut` set when a bound is reached, so a large tree comes shortened
 * instead of failing.
 */
async function listChildren(access: RemoteAccess, session: ScopedSession) {
  const nodes: AgentTreeNode[] = []
  const cursors: string[] = []
  while (true) {
    const page = await access.after(
      listThreads(access.context, { ancestorThreadId: session.id, cursor: cursors.at(-1) }),
    )
    for (const thread of page.data) {
      // Tested before a node is added: exactly 256 children are a whole list, and one more thread
      // makes it a cut one.
      if (nodes.length === limits.nodes) return { nodes, isCut: true }
      const node = await nodeOf(access, session, thread)
      if (node) nodes.push(node)
    }
    if (!page.nextCursor) return { nodes, isCut: false }
    // A cursor seen before would go round in a circle, so it ends the list. `push` returns the new
    // length, so the eighth page is the last one read even if it names another.
    if (cursors.includes(page.nextCursor) || cursors.push(page.nextCursor) === limits.pages)
      return { nodes, isCut: true }
  }
}

async function nodeOf(access: RemoteAccess, session: ScopedSession, thread: RuntimeThread) {
  // A thread that `childOf` gives nothing for is left out, and does not count towards the bound on
  // nodes.
  const metadata = await childOf(rootOf(session), thread)
  if (!metadata) return undefined
  const [turn] = await access.after(newestTurns(access.context, thread.id))
  const { status } = sessionStateFromSnapshot({ status: storedStatus(thread, turn) })
  // The turn's end is in seconds and the node's time in milliseconds: 12 becomes 12,000, and a
  // child without a finished turn gets 0.
  return {
    ...metadata,
    status,
    activeTurnId: (status === 'running' && turn?.id) || null,
    waitingInput: isChildWaiting(thread),
    unread: 0,
    lastActivityAt: metadata.updatedAt,
    lastCompletedAt: (turn?.completedAt ?? 0) * 1000,
    preview: cutText(thread.preview ?? '', limits.previewLength),
    hasMoreHistory: true,
  }
}

/**
 * Makes one refresh and lets go of the helper, so nobody has to hear of its changes.
 */
async function summarize(access: RemoteAccess, { id, cwd }: ScopedSession) {
  let requests = 0
  const summaries = new SubAgentSummaries({
    rootThreadId: id,
    directory: cwd,
    // Async, so an ended access reaches the helper as a rejected promise and not as a throw.
    check: async () => access.check(),
    changed() {},
    async rpc(method, params) {
      // Counted before the call: the hundredth still goes out, and the next one throws without
      // reaching the runtime.
      if (++requests > limits.summaryRequests) throw new Error('CLOUD_SUMMARY_BUDGET')
      return access.context.request(method, params)
    },
  })
  try {
    return await summaries.refresh()
  } finally {
    // Runs after a failed refresh too, as nothing else holds the helper.
    summaries.dispose()
  }
}

async function symbolsOf({ context, isLive }: RemoteAccess, sessionId: string, nodes: AgentTreeNode[]) {
  const fence = context.stateFence()
  // The table counts as live only while both the state and the client's access hold, so a sign-out
  // during the read is noticed.
  const table = symbolTableOf(context, sessionId, () => fence.holds && isLive())
  try {
    // The snapshot must wait for each thread's symbols. Without a table there is nothing to load,
    // and the result is empty.
    await Promise.all(nodes.map(({ threadId }) => table?.ensure(threadId)))
    return table?.snapshot() ?? {}
  } finally {
    table?.dispose()
  }
}
