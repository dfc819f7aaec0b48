/*
 * Decides what a look at a session has shown the user, by comparing its catalogue entry with the
 * snapshot that was read. A snapshot that is pending, of another session or of another turn yields
 * nothing. Past those checks the shortcut is given in any case, the ticket only if the outcome
 * agrees too.
 */
import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import { normalizeSessionStatusInfo, type SessionRow } from '../../../common/workbench/index.ts'
import { type CloudReadTicket, matchesCloudReadMark, toCloudSidebarSession } from '../../base/index.ts'
import type { CloudReadAnswer, CloudWorkspace } from '../client/index.ts'

/** What the user has seen by looking at a snapshot. */
export interface Seen {
  ticket?: CloudReadTicket
  shortcut?: SessionRow
}

interface Pass {
  workspace: CloudWorkspace
  read: CloudReadAnswer<Partial<RemoteSessionSnapshot>>
  sessionId: string
  ticket?: CloudReadTicket
}

/** Catalogue and snapshot are read apart, so an outcome counts as seen only where both tell the same one. */
export function seenIn({ workspace, read: { snapshot, pending }, sessionId, ticket }: Pass): Seen {
  const session = workspace.sessions.find(({ id }) => id === sessionId)
  if (!session || pending || snapshot.session_id !== sessionId) return {}
  const { kind, freshness, turnId, requestId } = normalizeSessionStatusInfo(session)
  // If the catalogue names no turn, a request without a turn is matched only by a snapshot that
  // has no `turn_id` either.
  const isSameTurn = turnId ? snapshot.turn_id === turnId : !requestId || !snapshot.turn_id
  if (!isSameTurn) return {}

  const isConfirmed = freshness === 'confirmed' && workspace.statusFreshness !== 'stale'
  const isSameOutcome = snapshot.status === kind || (kind === 'cancelled' && snapshot.status === 'interrupted')
  // `active: false` is set on a copy for the comparison; the caller gets its own ticket back.
  const holds = ticket && isConfirmed && isSameOutcome && matchesCloudReadMark({ ...ticket, active: false }, session)
  return { shortcut: toCloudSidebarSession(workspace, session), ...(holds && { ticket }) }
}
