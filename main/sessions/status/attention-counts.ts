/*
 * Counts unseen news by kind for the account that is signed in. The loaded account's state comes
 * from memory, and another's is read from its home folder, with no open sessions.
 * reportingSessions then narrows down the ids, and sessionAttention decides for each whether it
 * counts and as what. Both waits pass through one fence that watches the account revision.
 */
import { join } from 'node:path'
import { Fence } from '../../../common/fence.ts'
import { type AttentionCounts, emptyTaskOverview } from '../../../common/workbench/index.ts'
import { readThreadCatalog } from '../../agent/index.ts'
import { reconcileSessionCatalog, reconcileStoredState } from '../catalog/reconcile.ts'
import type { SessionContext } from '../session-context.ts'
import { findDraftSession } from '../state/desktop-state.ts'
import { readDesktopState } from '../state/state-file.ts'
import { type AttentionScope, sessionAttention } from './attention.ts'

/** How many sessions of all projects have something that the user hasn't seen. It starts no runtime. */
export async function attentionCounts(context: SessionContext): Promise<AttentionCounts> {
  const { agentHost, localAuthorize, accountRevision } = context.dependencies
  const accountKey = localAuthorize()
  const fence = new Fence(() => [accountRevision()], 'ACCOUNT_CHANGED', '账号已切换。')
  const home = join(agentHost.homeRoot, accountKey)
  const scope = await fence.after(accountKey === context.owner ? loadedScope(context) : storedScope(context, home))
  const ids = await fence.after(reportingSessions(scope, home))

  const counts = emptyTaskOverview().attention
  // A session adds at most one, since sessionAttention gives a single item or nothing. Two
  // completed sessions and a waiting one make a total of 3.
  for (const { kind } of ids.flatMap(id => sessionAttention(scope, id) ?? [])) {
    counts[kind]++
    counts.total++
  }
  return counts
}

async function loadedScope(context: SessionContext): Promise<AttentionScope> {
  await reconcileSessionCatalog(context)
  return { data: context.data, runtimes: context.runtimes }
}

async function storedScope({ dependencies }: SessionContext, home: string): Promise<AttentionScope> {
  const data = await readDesktopState(home, dependencies.sealer)
  await reconcileStoredState(data, home)
  return { data, runtimes: new Map() }
}

/** Only an open session can wait, and any other has a record of how it ended. */
async function reportingSessions({ data, runtimes }: AttentionScope, home: string): Promise<string[]> {
  // The inner keys are the ids of sub-agents. Without this set, an unread record of a sub-agent
  // would count as a session of its own.
  const subAgents = new Set(Object.values(data.agentReads ?? {}).flatMap(reads => Object.keys(reads)))
  const unread = Object.entries(data.attention).flatMap(([id, { read }]) => (read ? [] : id))
  const ids = [...new Set([...unread, ...runtimes.keys()])].filter(id => !subAgents.has(id))
  const catalog = await readThreadCatalog(home, ids)
  // Without a catalog the project's archive mark is unknown, so all ids stay and only the checks
  // in sessionAttention apply.
  if (!catalog) return ids
  return ids.filter(id => {
    const thread = catalog.get(id)
    // An id that the catalog lacks may be a leftover record, so it counts only while the session
    // is open or is a draft.
    return thread ? !thread.archived && !thread.projectArchived : runtimes.has(id) || findDraftSession(data, id)
  })
}
