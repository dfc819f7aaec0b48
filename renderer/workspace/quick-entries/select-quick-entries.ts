/*
 * Merges pins, local tasks and cloud sessions into one list of quick entries, then divides that
 * list between the few places shown and a remainder. Sources are joined by shortcut key: pins go
 * in first as placeholders, and a task or cloud session with the same key takes over the
 * placeholder along with its pin order. Unpinned sessions get in only if `needsUser` says so.
 * Everything is computed from the arguments, including the current time, so nothing is kept
 * between calls.
 */
import type { SessionShortcutsRecord } from '../../../common/projects/index.ts'
import {
  describeSessionStatus,
  isSettledStatus,
  normalizeSessionStatusInfo,
  type SessionRow,
  type TaskOverview,
  type TaskStatusEntry,
} from '../../../common/workbench/index.ts'
import {
  type CloudReadRecords,
  type SessionPin,
  sessionShortcutKey,
  sessionStatusSignature,
  taskStatusOf,
  toCloudSidebarSession,
} from '../../base/index.ts'
import { type CloudWorkspace, cloudLocationOf } from '../../remote/index.ts'

/**
 * An entry is itself a `SessionPin`, so it can be handed on wherever a pin is expected.
 */
export interface QuickSessionEntry extends SessionPin {
  key: string
  entry: SessionRow
  /** Of its status. */
  label: string
  /** False for a cloud session, and for a pin of which the task overview says nothing. */
  isTask: boolean
  /** Its place among the pins, or -1. */
  pinOrder: number
}

interface QuickEntrySources {
  overview: Pick<TaskOverview, 'tasks'>
  /** The overview is out of date. */
  stale: boolean
  cloud?: { workspaces: CloudWorkspace[]; marks: CloudReadRecords }
  shortcuts: SessionShortcutsRecord
  now: number
}

/**
 * Kinds that count as under way. They are offered without being unread, unlike settled ones.
 */
const activeKinds = ['starting', 'running', 'waiting', 'cancelling', 'awaiting_summary', 'partial_failed']
const recentMs = 86_400_000
const maxShown = 4

export const isPinned = ({ pinOrder }: QuickSessionEntry) => pinOrder >= 0

/** The sessions that need the user or are pinned, the most urgent first. */
export function selectQuickEntries({ overview, stale, cloud, shortcuts, now }: QuickEntrySources): QuickSessionEntry[] {
  // `map` passes the index as second argument, and `placeholderOf` takes it as the pin order.
  const byKey = new Map(shortcuts.pins.map(placeholderOf).map(entry => [entry.key, entry]))
  const inCloud = cloud?.workspaces.flatMap(workspace => cloudEntriesOf(workspace, cloud.marks)) ?? []
  for (const entry of [...overview.tasks.map(task => entryOfTask(task, stale)), ...inCloud]) {
    // This must be read before the placeholder is overwritten, or the session would lose its place
    // among the pins.
    const pinOrder = byKey.get(entry.key)?.pinOrder ?? -1
    // An archived session takes its placeholder with it, so a pin on it isn't shown. A pin that no
    // source mentions keeps its placeholder.
    if (entry.entry.archived) byKey.delete(entry.key)
    else if (pinOrder >= 0 || needsUser(entry, shortcuts, now)) byKey.set(entry.key, { ...entry, pinOrder })
  }
  // The key settles ties, so that entries of equal rank and time don't change places between
  // calls.
  return [...byKey.values()].sort(
    (a, b) => rankOf(a.entry) - rankOf(b.entry) || endOf(b.entry) - endOf(a.entry) || a.key.localeCompare(b.key),
  )
}

/** Pins and the others share the places, and each takes what the other leaves. */
export function pickQuickEntries(entries: QuickSessionEntry[]) {
  const pinned = entries.filter(isPinned).sort((a, b) => a.pinOrder - b.pinOrder)
  const unpinned = entries.filter(entry => !isPinned(entry))
  // With both kinds present each is due 2 of the 4 places; a kind that stands alone may take all
  // 4.
  const share = pinned.length > 0 && unpinned.length > 0 ? maxShown / 2 : maxShown
  // The full list is appended to fill places left over, and the set drops what is already in. With
  // `u1` to `u5` and `p1` that gives `u1 u2 p1`, then `u3`. Entries are compared by identity, so
  // these must be the same objects as in `entries`.
  const shown = [...new Set([...unpinned.slice(0, share), ...pinned.slice(0, share), ...entries])].slice(0, maxShown)
  return { shown, remaining: entries.filter(entry => !shown.includes(entry)) }
}

/**
 * Stands for a pin until a source tells more. The time of 0 puts it behind others of its rank.
 */
function placeholderOf(pin: SessionPin, pinOrder: number): QuickSessionEntry {
  const entry = rowOf(pin, { updatedAt: 0, status: 'idle' })
  return { ...pin, key: sessionShortcutKey(pin.target), entry, label: '已固定', isTask: false, pinOrder }
}

function entryOfTask(task: TaskStatusEntry, stale: boolean): QuickSessionEntry {
  const pin = {
    target: { sessionId: task.taskId, projectId: task.projectId },
    title: task.title || '新会话',
    projectName: task.projectName || '未命名项目',
    location: '本地',
  }
  // A task without a time gets 0, which `needsUser` reads as unknown rather than as very old.
  const entry = rowOf(pin, { updatedAt: task.updatedAt ?? 0, ...taskStatusOf(task, stale) })
  const { label } = describeSessionStatus(entry)
  return { ...pin, key: sessionShortcutKey(pin.target), entry, label, isTask: true, pinOrder: -1 }
}

/** The sessions of an archived project count as archived. */
function cloudEntriesOf(workspace: CloudWorkspace, marks: CloudReadRecords): QuickSessionEntry[] {
  const { computer, projects, sessions } = workspace
  return sessions.map(session => {
    const project = projects.find(({ id }) => id === session.project_id)
    // If the project isn't found, the session's own flag alone decides whether it is archived.
    const entry = {
      ...toCloudSidebarSession(workspace, session, marks),
      archived: session.archived || project?.archived === true,
    }
    const target = { sessionId: session.id, projectId: session.project_id, computerId: computer.id }
    const pin = {
      target,
      title: entry.name,
      projectName: project?.name || '未命名项目',
      location: cloudLocationOf(computer),
    }
    const { label } = describeSessionStatus(entry)
    return { ...pin, key: sessionShortcutKey(target), entry, label, isTask: false, pinOrder: -1 }
  })
}

function rowOf(
  { target, title }: SessionPin,
  facts: Pick<SessionRow, 'updatedAt' | 'status' | 'statusInfo'>,
): SessionRow {
  // `facts` comes last, so that a status given there wins over the defaults.
  return { id: target.sessionId, projectId: target.projectId, name: title, preview: '', archived: false, ...facts }
}

/**
 * Decides for sessions whether they are worth offering without a pin. A settled one must be unread
 * and have ended within the last day. One under way is offered at any age while its status is
 * fresh, but a stale status has to be recent, too.
 */
function needsUser({ key, entry, isTask }: QuickSessionEntry, { seen }: SessionShortcutsRecord, now: number): boolean {
  const { kind, freshness, unread } = normalizeSessionStatusInfo(entry)
  const isStale = freshness === 'stale'
  // A time of 0 is unknown and never counts as recent.
  const isRecent = (time: number) => time > 0 && now - time <= recentMs
  const endedAt = endOf(entry)
  // Once seen, a stale status stays hidden until its signature changes.
  if (isStale && seen[key] === sessionStatusSignature(entry)) return false
  if (!activeKinds.includes(kind)) return isSettledStatus(kind) && unread && isRecent(endedAt)
  // A stale task without any time is kept, since its age can't be told. Otherwise the later of end
  // and update counts: a stale run updated 30 hours ago is dropped.
  return !isStale || (isTask && endedAt === 0) || isRecent(Math.max(endedAt, entry.updatedAt * 1000))
}

/**
 * Lower comes first. Staleness is tested before the kind, so a stale `waiting` gets 3 and falls
 * behind a fresh unread outcome with 2.
 */
function rankOf(row: SessionRow): number {
  const { kind, freshness } = normalizeSessionStatusInfo(row)
  if (freshness === 'stale') return 3
  if (kind === 'waiting' || kind === 'cancelling') return 0
  return kind === 'starting' || kind === 'running' ? 1 : 2
}

/**
 * In milliseconds. `updatedAt` is in seconds and stands in when no outcome has an end time.
 */
function endOf({ statusInfo, updatedAt }: SessionRow): number {
  return statusInfo?.lastOutcome?.endedAt ?? updatedAt * 1000
}
