import type { ChildAgentMetadata } from '../../../../common/conversation/index.ts'
import type { RuntimeTurn } from '../../../../common/runtime/index.ts'
import { childAgentMetadata, claimsToBeChild } from '../child-metadata.ts'
import type { RootLink } from '../root-link.ts'
import type { SummaryHistory } from './summary-history.ts'

export interface FamilyChild extends ChildAgentMetadata {
  /** Those that name a turn of the root as their cause. */
  turns: RuntimeTurn[]
  /** Its turns couldn't be read. */
  listIssue?: string
  /** One of its turns belongs to no known turn of the root. */
  linkIssue?: string
}

/** The threads and turns under a root, without their items. */
export interface Family {
  rootTurns: RuntimeTurn[]
  listedIds: Set<string>
  /** In the order of their thread ids. */
  children: FamilyChild[]
  ownershipIssues: string[]
}

export async function readFamily(history: SummaryHistory, { rootThreadId, check }: RootLink): Promise<Family> {
  const [listed, rootTurns] = await Promise.all([history.threads(), history.turns(rootThreadId)])
  const threads = new Map(listed.map(thread => [thread.id, thread]))
  const rootTurnIds = new Set(rootTurns.map(({ id }) => id))
  const family: Family = { rootTurns, listedIds: new Set(threads.keys()), children: [], ownershipIssues: [] }
  for (const thread of threads.values()) {
    const metadata = childAgentMetadata(thread, rootThreadId)
    if (metadata) {
      // A lost connection ends the whole rebuild; any other failure concerns only this child.
      const turns = await history.turns(thread.id).catch(() => check().then(() => undefined))
      family.children.push(linkTurns(metadata, turns, rootTurnIds))
    } else if (claimsToBeChild(thread, rootThreadId)) family.ownershipIssues.push('子任务归属元数据尚未同步')
  }
  family.children.sort((one, other) => one.threadId.localeCompare(other.threadId))
  return family
}

function linkTurns(child: ChildAgentMetadata, turns: RuntimeTurn[] | undefined, rootTurnIds: Set<string>): FamilyChild {
  if (!turns) return { ...child, turns: [], listIssue: `${child.displayName}：执行记录待同步` }
  // A child that was forked from the root repeats the root's turns.
  const own = [...new Map(turns.map(turn => [turn.id, turn])).values()].filter(({ id }) => !rootTurnIds.has(id))
  const linked = own.filter(({ rootTurnId }) => rootTurnId !== null && rootTurnIds.has(rootTurnId))
  const linkIssue = linked.length < own.length ? `${child.displayName}：轮次关联尚未同步` : undefined
  return { ...child, turns: linked, linkIssue }
}
