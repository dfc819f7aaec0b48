/*
 * Gathers tasks from this computer and sessions from cloud computers into one flat list of
 * entries, then filters that list into the groups a status display shows. Cloud entries come by
 * two ways: unread completed sessions from every workspace, and current ones from computers that
 * are ready. The status of an entry is normalized once more to choose its group, so local and
 * cloud work are judged by the same table. Nothing is kept between calls; the result depends on
 * the sources passed in and on what the imported helpers make of them.
 */
import {
  describeSessionStatus,
  normalizeSessionStatusInfo,
  type SessionStatusInfo,
  type StatusSubject,
  type TaskOverview,
  type TaskStatusEntry,
} from '../../../common/workbench/index.ts'
import { type CloudReadRecords, isUnreadCloudOutcome, taskStatusOf, toCloudSidebarSession } from '../../base/index.ts'
import {
  type CloudComputer,
  type CloudSession,
  type CloudSessionTarget,
  type CloudWorkspace,
  cloudLocationOf,
  cloudTargetKey,
  stateLabelOf,
} from '../client/index.ts'
import { type CloudPicture, findWorkspace } from '../computers/cloud-picture.ts'

type Group = 'running' | 'waiting' | 'failed' | 'completed' | 'interrupted' | 'unknown'

export interface RunningStatusEntry {
  key: string
  title: string
  projectName: string
  location: string
  group: Group
  status: StatusSubject
  unread: boolean
  local?: TaskStatusEntry
  cloud?: CloudSessionTarget
}

export interface RunningStatusMachine {
  computer: CloudComputer
  label: string
}

interface Sources {
  overview: Pick<TaskOverview, 'tasks'>
  localStale: boolean
  picture: Pick<CloudPicture, 'computers' | 'workspaces'>
  marks: CloudReadRecords
}

/**
 * Partial on purpose of the lookup in groupOf: a kind without an entry here gives undefined there
 * and ends up as 'unknown'. A new kind therefore shows among the recent ones until it gets a
 * group.
 */
const groups: Partial<Record<SessionStatusInfo['kind'], Group>> = {
  starting: 'running',
  running: 'running',
  cancelling: 'running',
  waiting: 'waiting',
  awaiting_summary: 'waiting',
  failed: 'failed',
  partial_failed: 'failed',
  completed: 'completed',
  interrupted: 'interrupted',
  cancelled: 'interrupted',
}

/**
 * Compared with the raw `status` of a cloud session, not with normalized kinds, which is why some
 * of these words don't occur in `groups`.
 */
const wordsOfWork = ['running', 'starting', 'stopping', 'children_running', 'waiting_input']

export function aggregateRunningStatus({ overview, localStale, picture, marks }: Sources) {
  // localEntryOf returns undefined for a task that isn't to be listed, and the empty array makes
  // flatMap drop it.
  const local = overview.tasks.flatMap(task => localEntryOf(task, localStale) ?? [])
  const finished = picture.workspaces.flatMap(workspace => finishedEntriesOf(workspace, marks))
  const machines = picture.computers.map(computer => {
    const workspace = findWorkspace(picture, computer.id)
    // A computer that isn't ready contributes no current entries, even if its workspace is still
    // in the picture. Otherwise sessions last seen at work would count as running on a machine
    // that is off.
    const entries = computer.state === 'ready' && workspace ? currentEntriesOf(workspace, marks) : []
    return { computer, entries, label: machineLabelOf(computer, workspace, entries) }
  })
  const entries = [...local, ...finished, ...machines.flatMap(machine => machine.entries)]
  // The lists needn't cover every entry: a completed or interrupted one that has been read falls
  // into none of them. An unknown one goes to `recent` whether read or not. The filter before
  // `sort` yields a new array, so sorting leaves `machines` itself untouched.
  return {
    running: entries.filter(({ group }) => group === 'running'),
    attention: entries.filter(needsUser),
    completedUnread: entries.filter(({ group, unread }) => group === 'completed' && unread),
    recent: entries.filter(({ group, unread }) => (group === 'interrupted' && unread) || group === 'unknown'),
    machines: machines
      .filter(({ computer }) => computer.state !== 'stopped')
      .sort((a, b) => a.computer.name.localeCompare(b.computer.name)),
    readyComputers: picture.computers.filter(({ state }) => state === 'ready').length,
  }
}

const needsUser = ({ group }: RunningStatusEntry) => group === 'waiting' || group === 'failed'

function groupOf(status: StatusSubject): Group {
  const { kind, freshness } = normalizeSessionStatusInfo(status)
  // Freshness comes before kind: a session of kind 'running' whose status isn't confirmed becomes
  // 'unknown' and so isn't counted as running.
  return (freshness === 'confirmed' && groups[kind]) || 'unknown'
}

function localEntryOf(task: TaskStatusEntry, stale: boolean): RunningStatusEntry | undefined {
  const status = taskStatusOf(task, stale)
  // The icon of the shared description decides whether a task is listed, so giving a status
  // another icon there also changes what appears here.
  if (describeSessionStatus(status).icon === 'MessageCircle') return undefined
  // The key is a JSON array, so ids that contain separators can't run together, and its first part
  // keeps local keys apart from one another's projects and from other kinds of key.
  return {
    key: JSON.stringify(['local', task.projectId, task.taskId]),
    title: task.title || '新会话',
    projectName: task.projectName || '未命名项目',
    location: '本地',
    group: groupOf(status),
    status,
    unread: task.unread,
    local: task,
  }
}

/** Also those of a computer that has stopped since. */
function finishedEntriesOf(workspace: CloudWorkspace, marks: CloudReadRecords): RunningStatusEntry[] {
  // currentEntriesOf lists nothing of the 'completed' group, so these have to come from here. The
  // status is replaced by a fixed one with `unread: true`, which cloudEntryOf copies into the
  // entry and `completedUnread` then asks for.
  return openSessionsOf(workspace)
    .filter(session => normalizeSessionStatusInfo(session).kind === 'completed')
    .filter(session => isUnreadCloudOutcome(workspace, session, marks))
    .map(session => cloudEntryOf(workspace, session, { statusInfo: { kind: 'completed', unread: true } }))
}

function currentEntriesOf(workspace: CloudWorkspace, marks: CloudReadRecords): RunningStatusEntry[] {
  return openSessionsOf(workspace).flatMap(session => {
    // The row carries the unread state worked out from the read marks, so both the entry and the
    // kind are taken from it and not from the bare session.
    const row = toCloudSidebarSession(workspace, session, marks)
    const entry = cloudEntryOf(workspace, session, row)
    const { kind } = normalizeSessionStatusInfo(row)
    // Tests the kind, not the group: an unread failure whose status is no longer confirmed has the
    // group 'unknown' but is still listed. Once read, it disappears, unlike 'partial_failed',
    // which stays listed below.
    const hasEndedBadly = entry.unread && ['failed', 'cancelled', 'interrupted'].includes(kind)
    // Keeps a session in sight whose state was lost while it worked: with the raw status 'running'
    // and an unconfirmed row it gets the group 'unknown' and lands in `recent`.
    const wasAtWork = entry.group === 'unknown' && wordsOfWork.includes(session.status ?? '')
    const isListed = ['running', 'waiting'].includes(entry.group) || kind === 'partial_failed'
    return isListed || hasEndedBadly || wasAtWork ? [entry] : []
  })
}

function openSessionsOf({ sessions, projects }: CloudWorkspace): CloudSession[] {
  // A session can be unarchived while its project is archived, so both are checked. The set spares
  // a search through the projects for each session.
  const archivedProjects = new Set(projects.filter(({ archived }) => archived).map(({ id }) => id))
  return sessions.filter(({ archived, project_id }) => !archived && !archivedProjects.has(project_id))
}

function cloudEntryOf(workspace: CloudWorkspace, session: CloudSession, status: StatusSubject): RunningStatusEntry {
  const cloud = { computerId: workspace.computer.id, projectId: session.project_id, sessionId: session.id }
  return {
    key: cloudTargetKey(cloud),
    title: session.title || '新会话',
    projectName: workspace.projects.find(({ id }) => id === session.project_id)?.name || '未命名项目',
    location: cloudLocationOf(workspace.computer),
    group: groupOf(status),
    status,
    unread: status.statusInfo?.unread ?? false,
    cloud,
  }
}

function machineLabelOf(computer: CloudComputer, workspace: CloudWorkspace | undefined, entries: RunningStatusEntry[]) {
  // The order of the checks is the priority: with two sessions running and one waiting, the label
  // speaks of the two running ones.
  if (computer.state !== 'ready') return stateLabelOf(computer)
  const running = entries.filter(({ group }) => group === 'running').length
  const waiting = entries.filter(needsUser).length
  if (running > 0) return `${running} 个会话执行中`
  if (waiting > 0) return `${waiting} 个会话待处理`
  const isUnknown = (session: CloudSession) => !session.archived && describeSessionStatus(session).kind === 'unknown'
  // Idle is claimed only with a workspace at hand that isn't stale and has no unarchived session
  // of unknown state. Otherwise the label says that the state is yet to be updated.
  return !workspace || workspace.statusFreshness === 'stale' || workspace.sessions.some(isUnknown)
    ? '会话状态待更新'
    : '空闲'
}
