/*
 * Lays the account's current records over a listed row to get what the window shows.
 * localStatusInfo joins the open connection, its agent tree, the receipt and the attention into
 * one numbered status, and projectSession takes the row's status from that. It asks only for a
 * StatusScope, so the task list can use it for a stored account too.
 */
import { countWebTabs } from '../../../common/browser/index.ts'
import {
  deriveSessionStatus,
  rowStatusOf,
  type SessionRow,
  type SessionStatusInfo,
} from '../../../common/workbench/index.ts'
import { findUnfinishedFork, operationOf } from '../copies/fork-records.ts'
import { latestActivity } from '../lists/session-activity.ts'
import type { SessionContext } from '../session-context.ts'
import { sessionAttention, waitingAttention } from './attention.ts'

export type StatusScope = Pick<SessionContext, 'owner' | 'data' | 'runtimes' | 'agentTreeOf' | 'statusVersions'>

/** The row as the window shows it. */
export function projectSession(context: SessionContext, row: SessionRow): SessionRow {
  const { data } = context
  const { id } = row
  const statusInfo = localStatusInfo(context, row)
  // One item feeds both ids of the row: completed news sets completionId and attentionId, any
  // other kind attentionId alone.
  const attention = sessionAttention(context, id)
  const fork = findUnfinishedFork(data, id)
  return {
    ...row,
    forkSource: data.forkSources?.[id],
    forkOperation: fork && operationOf(fork),
    topicFiles: data.topicFiles?.[id],
    updatedAt: latestActivity(context, id, row.updatedAt),
    status: rowStatusOf(statusInfo.kind),
    statusInfo,
    browserTabCount: countWebTabs(data.browserTasks[id]),
    pinned: data.pins[id] === true,
    completionId: attention?.kind === 'completed' ? attention.id : undefined,
    attentionId: attention?.id,
  }
}

export function localStatusInfo(
  context: StatusScope,
  { id, status, draft }: Pick<SessionRow, 'id' | 'status' | 'draft'>,
): SessionStatusInfo {
  const connection = context.runtimes.get(id)
  const tree = context.agentTreeOf(id)
  // An agent tree counts only along with a connection. Once the user has seen a wait,
  // hasWaitingAttention stays true while unread turns false.
  const info = deriveSessionStatus({
    connection: connection && {
      state: connection.state,
      executionRequestId: connection.executionRequestId,
      agentTree: tree && { nodes: tree.nodes, loadFailed: Boolean(tree.error) },
    },
    receipt: context.data.sessionExecutions?.[id],
    attention: context.data.attention[id],
    fallbackStatus: status,
    draft,
    hasWaitingAttention: waitingAttention(context, id) !== undefined,
    unread: sessionAttention(context, id) !== undefined,
  })
  // Equal info keeps its number, so several readers may ask for it. For a session not stamped
  // before, the infos A, A, B, A get the versions 1, 1, 2, 3.
  return context.statusVersions.stamp(context.owner, id, info)
}
