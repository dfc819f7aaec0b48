/*
 * Works out, without keeping any state, which outcomes of cloud sessions the user has yet to see.
 * `reconcileCloudReadMarks` compares fresh workspace lists with the marks and records new
 * outcomes; `cloudReadTicket` names the one on show, and `acknowledgeCloudRead` marks it as read
 * if it is still the same. The sidebar functions trust a mark only while it matches the session's
 * present state. Maps are never changed in place, and an unchanged map comes back as the same
 * object, by which callers can tell that there is nothing to save.
 */
import * as v from 'valibot'
import {
  isSettledStatus,
  normalizeSessionStatusInfo,
  type SessionRow,
  type StatusSubject,
} from '../../../common/workbench/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { exceedsDraftLimit } from './draft-limit.ts'

/** What is read here of a session on a cloud computer. */
export interface CloudSession extends Pick<StatusSubject, 'status' | 'statusInfo'> {
  id: string
  project_id: string
  title?: string
  updated_at?: number
  archived?: boolean
}

/** A cloud computer with all of its sessions. */
export interface CloudWorkspace {
  computer: { id: string; state: string }
  sessions: CloudSession[]
  /**
   * When absent, the list counts as confirmed.
   */
  statusFreshness?: 'confirmed' | 'stale'
}

export interface CloudSessionTarget {
  computerId: string
  projectId: string
  sessionId: string
}

const markSchema = v.object({
  stamp: v.pipe(v.string(), v.maxLength(99)),
  outcomeKey: v.optional(v.pipe(v.string(), v.nonEmpty(), v.maxLength(2047))),
  /** Raised with each new outcome. */
  version: integerFrom(1),
  /** The session has run again since that outcome. */
  active: v.boolean(),
  read: v.boolean(),
})

type CloudReadMark = v.InferOutput<typeof markSchema>

/** The last outcome of each cloud session, and whether the user has seen it. */
export type CloudReadMarks = Record<string, CloudReadMark>

export interface CloudReadRecords {
  records: CloudReadMarks
  loaded: boolean
}

/** Names one outcome, so that looking at it can never mark a later one as read. */
export type CloudReadTicket = { key: string } & Pick<CloudReadMark, 'stamp' | 'outcomeKey' | 'version'>

const activeKinds = ['running', 'starting', 'cancelling', 'waiting', 'awaiting_summary']

export function parseCloudReadMarks(stored: unknown): CloudReadMarks {
  const entries = Object.entries(fieldsOf(fieldsOf(stored).records))
  // Each entry is judged alone, so one malformed mark or overlong key doesn't cost the user the
  // others.
  return Object.fromEntries(
    entries.flatMap(([key, mark]) => (key.length < 1024 && v.is(markSchema, mark) ? [[key, mark]] : [])),
  )
}

/** Returns the very same map when nothing has changed. */
export function reconcileCloudReadMarks(marks: CloudReadMarks, workspaces: CloudWorkspace[]): CloudReadMarks {
  // Gathered apart from `marks`, so that an empty result proves that nothing changed and the old
  // map can be returned.
  const changes: CloudReadMarks = {}
  for (const workspace of workspaces.filter(isConfirmed)) {
    for (const session of workspace.sessions.filter(({ archived }) => !archived)) {
      const key = keyOf(workspace, session)
      const next = nextMark(marks[key], session)
      if (next) changes[key] = next
    }
  }
  return Object.keys(changes).length > 0 ? withinDraftLimit({ ...marks, ...changes }, workspaces) : marks
}

export function cloudReadTicket(marks: CloudReadMarks, target: CloudSessionTarget): CloudReadTicket | undefined {
  const key = cloudReadMarkKey(target)
  const mark = marks[key]
  // While the session runs again or once the outcome is read, there is nothing to acknowledge.
  if (!mark || mark.active || mark.read) return undefined
  return { key, stamp: mark.stamp, outcomeKey: mark.outcomeKey, version: mark.version }
}

/** Returns the very same map when the ticket no longer fits. */
export function acknowledgeCloudRead(marks: CloudReadMarks, ticket: CloudReadTicket): CloudReadMarks {
  const mark = marks[ticket.key]
  if (!mark || mark.active || mark.read) return marks
  // The stamp alone isn't enough: a session can run again and settle with the same `updated_at`,
  // and then only the version tells the two outcomes apart.
  const fits = mark.stamp === ticket.stamp && mark.outcomeKey === ticket.outcomeKey && mark.version === ticket.version
  return fits ? { ...marks, [ticket.key]: { ...mark, read: true } } : marks
}

export function toCloudSidebarSession(
  workspace: CloudWorkspace,
  session: CloudSession,
  marks?: CloudReadRecords,
): SessionRow {
  const { id, project_id: projectId, statusInfo } = session
  const status = session.status === 'cancelled' && !statusInfo ? 'interrupted' : (session.status ?? 'unknown')
  const info = normalizeSessionStatusInfo({ status, statusInfo })
  const mark = marks?.loaded ? marks.records[keyOf(workspace, session)] : undefined
  // A matching mark decides. Without one the service's own flag does, and without that a settled
  // session counts as unread.
  const unread =
    mark && matchesCloudReadMark(mark, session) ? !mark.read : (statusInfo?.unread ?? isSettledStatus(info.kind))
  return {
    id,
    projectId,
    name: session.title || '新会话',
    preview: '',
    updatedAt: session.updated_at ?? 0,
    archived: session.archived ?? false,
    status,
    statusInfo: {
      ...info,
      unread,
      source: JSON.stringify(['cloud', workspace.computer.id, projectId, id]),
      freshness: isConfirmed(workspace) ? info.freshness : 'stale',
    },
  }
}

/** Whether the session stands at an outcome that was recorded and not looked at. */
export function isUnreadCloudOutcome(
  workspace: CloudWorkspace,
  session: CloudSession,
  marks: CloudReadRecords,
): boolean {
  const mark = marks.records[keyOf(workspace, session)]
  // Unlike the sidebar row, this has no fallback: a session without a matching mark is not
  // reported as unread.
  return marks.loaded && mark !== undefined && !mark.read && matchesCloudReadMark(mark, session)
}

/** Returns nothing when the mark stays as it is. */
function nextMark(mark: CloudReadMark | undefined, session: CloudSession): CloudReadMark | undefined {
  const { kind, freshness } = normalizeSessionStatusInfo(session)
  const stamp = cloudReadStamp(session)
  // Stamps are compared as numbers, because as text '9' would come after '10'. An equal stamp
  // passes, since the status may have changed under it.
  if (freshness !== 'confirmed' || (mark && Number(mark.stamp) > Number(stamp))) return undefined
  // A settled state that the mark doesn't match is a new outcome: version 1 without a mark, else
  // one more than before. It starts as unread unless the service says outright that it was read.
  if (isSettledStatus(kind) && !(mark && matchesCloudReadMark(mark, session))) {
    const read = session.statusInfo?.unread === false
    return { stamp, outcomeKey: cloudReadOutcomeKey(session), version: (mark?.version ?? 0) + 1, active: false, read }
  }
  // Keeps the stamp and version and only notes the run. An active mark matches nothing, so the
  // next settled state becomes a new outcome even if the rest is equal.
  return mark && !mark.active && activeKinds.includes(kind) ? { ...mark, active: true } : undefined
}

export function matchesCloudReadMark(
  { active, stamp, outcomeKey }: Pick<CloudReadMark, 'active' | 'stamp' | 'outcomeKey'>,
  session: CloudSession,
): boolean {
  const isSettled = isSettledStatus(normalizeSessionStatusInfo(session).kind)
  return !active && isSettled && stamp === cloudReadStamp(session) && outcomeKey === cloudReadOutcomeKey(session)
}

/** A computer that can't be asked proves nothing about its sessions, so their marks stay. */
function withinDraftLimit(records: CloudReadMarks, workspaces: CloudWorkspace[]): CloudReadMarks {
  if (!exceedsDraftLimit({ version: 1, records })) return records
  const listed = workspaces.filter(isConfirmed)
  const computerIds = new Set<unknown>(listed.map(({ computer }) => computer.id))
  // Archived sessions are included here, so archiving alone doesn't make a mark count as gone.
  const existing = new Set(listed.flatMap(workspace => workspace.sessions.map(session => keyOf(workspace, session))))
  // Both conditions are needed: the session is missing, and its own computer is among those with a
  // confirmed list.
  const isGone = (key: string) => !existing.has(key) && computerIds.has(computerIdIn(key))
  return Object.fromEntries(Object.entries(records).filter(([key]) => !isGone(key)))
}

function isConfirmed({ computer, statusFreshness }: CloudWorkspace): boolean {
  return statusFreshness !== 'stale' && computer.state === 'ready'
}

function cloudReadMarkKey({ computerId, projectId, sessionId }: CloudSessionTarget): string {
  // JSON keeps the three parts apart whatever characters they contain, and lets `computerIdIn`
  // read the first one back.
  return JSON.stringify([computerId, projectId, sessionId])
}

function computerIdIn(key: string): unknown {
  const parts = parseJson(key)
  // A key that isn't an array gives undefined, which matches no computer, so its mark is not
  // dropped.
  return Array.isArray(parts) ? parts[0] : undefined
}

function keyOf({ computer }: CloudWorkspace, session: CloudSession): string {
  return cloudReadMarkKey({ computerId: computer.id, projectId: session.project_id, sessionId: session.id })
}

function cloudReadStamp(session: CloudSession): string {
  // A session without a time gets '0', so it can't replace a mark with a later stamp.
  return String(session.updated_at ?? 0)
}

function cloudReadOutcomeKey(session: CloudSession): string | undefined {
  const { kind, turnId, requestId } = normalizeSessionStatusInfo(session)
  // The turn goes before the request. With turn `t1` the key holds the kind, 'turn' and 't1', so
  // the same turn ending in another kind is another outcome. With neither identifier the key is
  // undefined, and the stamp has to tell outcomes apart.
  if (turnId) return JSON.stringify([kind, 'turn', turnId])
  return requestId ? JSON.stringify([kind, 'request', requestId]) : undefined
}
