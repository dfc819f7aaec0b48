/*
 * Turns anything with a status into the label, icon and tone with which it is drawn. The subject
 * is normalized first, so unknown kinds and stops of other turns are already dealt with. Doubtful
 * states are then handled before the plain looks from the table, and notes about child tasks are
 * added to the label.
 */
import {
  isSettledStatus,
  normalizeSessionStatusInfo,
  type SessionStatusInfo,
  type SessionStatusKind,
  type StatusSubject,
} from './session-status.ts'

export interface SessionStatusDisplay {
  kind: SessionStatusKind
  label: string
  icon: 'MessageCircle' | 'LoaderCircle' | 'CircleHelp' | 'Ban' | 'CircleCheck' | 'CircleAlert' | 'Square' | 'Clock'
  tone: 'muted' | 'brand' | 'warning' | 'success' | 'danger'
  spinning: boolean
  unread: boolean
}

/**
 * The icon also decides the motion: whatever has `LoaderCircle` here spins when its status is
 * confirmed.
 */
const looks: Record<SessionStatusKind, Pick<SessionStatusDisplay, 'label' | 'icon' | 'tone'>> = {
  idle: { label: '尚未开始', icon: 'MessageCircle', tone: 'muted' },
  ready: { label: '就绪', icon: 'MessageCircle', tone: 'muted' },
  starting: { label: '正在启动', icon: 'LoaderCircle', tone: 'brand' },
  running: { label: '正在运行', icon: 'LoaderCircle', tone: 'brand' },
  waiting: { label: '等待操作', icon: 'CircleHelp', tone: 'warning' },
  cancelling: { label: '取消中', icon: 'LoaderCircle', tone: 'muted' },
  cancelled: { label: '已取消', icon: 'Ban', tone: 'muted' },
  completed: { label: '已完成', icon: 'CircleCheck', tone: 'success' },
  failed: { label: '执行失败', icon: 'CircleAlert', tone: 'danger' },
  interrupted: { label: '已中断', icon: 'Square', tone: 'muted' },
  awaiting_summary: { label: '待汇总', icon: 'Clock', tone: 'muted' },
  partial_failed: { label: '部分任务失败，需要查看', icon: 'CircleAlert', tone: 'danger' },
  unknown: { label: '状态待同步', icon: 'Clock', tone: 'muted' },
}

const waitingLabels = new Map([
  ['answer', '等待回答'],
  ['approval', '等待审批'],
  ['browser', '等待网页操作'],
])

/** How a session is drawn, the same in every list. */
export function describeSessionStatus(subject: StatusSubject): SessionStatusDisplay {
  const info = normalizeSessionStatusInfo(subject)
  const { kind, unread } = info
  const label = activityLabel(info, subject.status) + childrenNotes(info)
  const isConfirmed = info.freshness === 'confirmed'
  // Doubt changes only the look. `kind` and `unread` keep their values.
  const doubtful = { kind, icon: 'Clock', tone: 'muted', spinning: false, unread } as const

  // This has to come before the general case for doubt, which would label it as a last known
  // status. An uncertain request is enough, even when the record itself is `confirmed`.
  if (kind === 'cancelling' && (!isConfirmed || info.cancelRequest?.status === 'uncertain')) {
    return { ...doubtful, label: '停止结果待确认' }
  }
  // The label of `unknown` already says that the status is yet to be synced, so it isn't wrapped a
  // second time.
  if (!isConfirmed) return { ...doubtful, label: kind === 'unknown' ? label : `上次状态：${label}，当前待同步` }
  // An outcome that the user has seen looks like any conversation at rest.
  if (isSettledStatus(kind) && !unread) return { ...looks.ready, kind: 'ready', label, spinning: false, unread }
  return { ...looks[kind], kind, label, spinning: looks[kind].icon === 'LoaderCircle', unread }
}

function activityLabel({ kind, waitingReason, hasRunningChildren }: SessionStatusInfo, status?: string): string {
  // `status` is the subject's raw word, since the kind `running` alone doesn't tell whether only
  // the children are still at work.
  if (kind === 'running' && hasRunningChildren && status === 'children_running') return '子任务执行中'
  // A reason that isn't in the map is shown as it came, for example `等待登录`.
  if (kind === 'waiting' && waitingReason) return waitingLabels.get(waitingReason) ?? waitingReason
  return looks[kind].label
}

function childrenNotes({ kind, hasRunningChildren, hasFailedChildren }: SessionStatusInfo): string {
  const isUnderWay = kind === 'running' || kind === 'starting' || kind === 'waiting'
  // Running children are mentioned only while the session waits. With failed ones as well, an
  // approval reads `等待审批，其他任务仍在运行，部分子任务失败`.
  const running = kind === 'waiting' && hasRunningChildren ? '，其他任务仍在运行' : ''
  return isUnderWay && hasFailedChildren ? `${running}，部分子任务失败` : running
}
