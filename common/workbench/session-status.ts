import type { AgentTreeStatus } from '../conversation/index.ts'
import type { CancelRequest, Freshness, OutcomeKind, TurnOutcome } from './execution-receipt.ts'

export const sessionStatusKinds = [
  'idle',
  'ready',
  'starting',
  'running',
  'waiting',
  'cancelling',
  'cancelled',
  'completed',
  'failed',
  'interrupted',
  'awaiting_summary',
  'partial_failed',
  'unknown',
] as const

/** `idle` has never run; `ready` has, and has nothing to report. */
export type SessionStatusKind = (typeof sessionStatusKinds)[number]

/** What a session is doing. Records of other computers may lack what is optional here. */
export interface SessionStatusInfo {
  kind: SessionStatusKind
  turnId?: string
  requestId?: string
  freshness: Freshness
  /** Another computer may give a reason in its own words. */
  waitingReason?: 'approval' | 'answer' | 'browser' | (string & {})
  lastOutcome?: TurnOutcome
  cancelRequest?: CancelRequest
  hasRunningChildren: boolean
  hasFailedChildren?: boolean
  unread: boolean
  /** Who counts `version`: only records of one source can be compared. */
  source?: string
  /** Raised whenever another field changes. */
  version?: number
}

/** Anything that has a status: a session row, a task, a session of another computer. */
export interface StatusSubject {
  status?: string
  statusInfo?: Partial<Omit<SessionStatusInfo, 'kind'>> & { kind?: string }
  draft?: boolean
  completionId?: string
  attentionId?: string
}

const rawStatusKinds = new Map<string | undefined, SessionStatusKind>([
  ['starting', 'starting'],
  ['running', 'running'],
  ['active', 'running'],
  ['children_running', 'running'],
  ['waiting_input', 'waiting'],
  ['waiting', 'waiting'],
  ['stopping', 'cancelling'],
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['interrupted', 'interrupted'],
  // The word alone doesn't prove that the user's stop was confirmed.
  ['cancelled', 'interrupted'],
  ['awaiting_summary', 'awaiting_summary'],
  ['partial_failed', 'partial_failed'],
])

const rowStatuses: Record<SessionStatusKind, AgentTreeStatus> = {
  idle: 'idle',
  ready: 'idle',
  starting: 'starting',
  running: 'running',
  waiting: 'waiting_input',
  cancelling: 'stopping',
  cancelled: 'interrupted',
  completed: 'completed',
  failed: 'failed',
  interrupted: 'interrupted',
  awaiting_summary: 'awaiting_summary',
  partial_failed: 'partial_failed',
  unknown: 'unavailable',
}

const busyStatuses = new Set(['active', 'running', 'starting', 'stopping', 'waiting_input', 'children_running'])

export function kindOfRawStatus(status: string | undefined): SessionStatusKind {
  return rawStatusKinds.get(status) ?? 'unknown'
}

/** The `status` of a row that is handed to the window. */
export function rowStatusOf(kind: SessionStatusKind): AgentTreeStatus {
  return rowStatuses[kind]
}

/** Of a row's or a thread's status, not of a kind. */
export function isBusyStatus(status: string | undefined): boolean {
  return busyStatuses.has(status ?? '')
}

export function isSettledStatus(kind: string | undefined): kind is OutcomeKind {
  return kind === 'completed' || kind === 'failed' || kind === 'interrupted' || kind === 'cancelled'
}

export function normalizeSessionStatusInfo(subject: StatusSubject): SessionStatusInfo {
  const { status, statusInfo: given } = subject
  const info: SessionStatusInfo = {
    ...given,
    kind: kindOf(subject),
    freshness: given?.freshness ?? 'confirmed',
    unread: given?.unread ?? Boolean(subject.completionId || subject.attentionId),
    hasRunningChildren: given?.hasRunningChildren ?? status === 'children_running',
  }
  return withoutForeignStop(info, status)
}

/** For a status that the caller knows to be out of date. */
export function withStaleStatus<Subject extends StatusSubject>(
  subject: Subject,
): Subject & { statusInfo: SessionStatusInfo } {
  return { ...subject, statusInfo: { ...normalizeSessionStatusInfo(subject), freshness: 'stale' } }
}

function kindOf({ status, statusInfo, draft }: StatusSubject): SessionStatusKind {
  const given = sessionStatusKinds.find(kind => kind === statusInfo?.kind)
  if (given) return given
  if (status === 'idle') return draft ? 'idle' : 'ready'
  return kindOfRawStatus(status)
}

/** A request to stop an earlier turn says nothing about this one. */
function withoutForeignStop(info: SessionStatusInfo, status: string | undefined): SessionStatusInfo {
  const { cancelRequest, ...rest } = info
  const matches = stopMatches(info)
  const isConfirmed = matches && cancelRequest?.status === 'confirmed'
  const kind = info.kind === 'cancelled' && !isConfirmed ? 'interrupted' : info.kind
  if (!cancelRequest || matches) return { ...info, kind }
  if (kind !== 'cancelling') return { ...(cancelRequest.status === 'uncertain' ? rest : info), kind }

  const rawKind = kindOfRawStatus(status)
  return { ...rest, kind: rawKind === 'cancelling' ? 'unknown' : rawKind }
}

function stopMatches({ turnId, requestId, cancelRequest }: SessionStatusInfo): boolean {
  return turnId ? cancelRequest?.turnId === turnId : Boolean(requestId) && cancelRequest?.requestId === requestId
}
