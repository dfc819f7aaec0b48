/*
 * Brings the stored record of a remotely started task up to date with the conversation in which it
 * runs. An update first finds the turn that belongs to the record, then copies that turn's
 * progress, and once the turn has ended it settles summary, artifacts and end state together. What
 * the agent reported takes precedence over what the turn's items show. A finished record is left
 * as it is, so the update can be repeated for every new conversation state.
 */
import {
  type ConversationState,
  type DisplayItem,
  type FinalStatus,
  isFinalStatus,
  turnIdOf,
} from '../../../common/conversation/index.ts'

/**
 * `waiting_result` ends a record too, so updateRemoteTaskRecord no longer touches one that lacks
 * its result.
 */
const finishedStates = ['success', 'partial', 'failed', 'cancelled', 'waiting_result'] as const
const maxSummaryLength = 10_000
const maxArtifacts = 50

type FinishedState = (typeof finishedStates)[number]

export interface ResultArtifact {
  id: string
  kind: string
  role: string
  ref: string
  label: string
}

/** How far a task has come that the cloud or the phone started. Times are Unix seconds. */
export interface RemoteTaskRecord {
  id: string
  operation_id: string
  turn_id?: string
  state: FinishedState | 'dispatching' | 'running' | 'waiting_input' | 'reconciling'
  summary?: string
  artifacts?: ResultArtifact[]
  result_required?: boolean
  /** As the agent gave it to the plan's result tool. */
  reported_result?: { status: FinishedState | 'missing'; summary?: string; artifacts?: ResultArtifact[] }
  finished_at?: number
  updated_at: number
}

export interface PlanRunRecord extends RemoteTaskRecord {
  plan_id: string
  binding_revision: number
  started_at: number
  max_run_minutes: number
  project_id: string
  /** A draft's id at first. */
  session_id: string
}

export function isFinishedRecord({ state }: RemoteTaskRecord): boolean {
  return finishedStates.some(finished => finished === state)
}

export function ownsRunningTurn(record: RemoteTaskRecord, state: ConversationState): boolean {
  return !isFinishedRecord(record) && state.status === 'running' && findTurnId(record, state) === state.turnId
}

/** Changes the record in place. `isWaiting`: the session waits for an answer or an approval. */
export function updateRemoteTaskRecord(
  record: RemoteTaskRecord,
  state: ConversationState,
  isWaiting: boolean,
  nowMs = Date.now(),
): void {
  const turnId = findTurnId(record, state)
  // While the turn is unknown nothing changes, not even `updated_at`.
  if (isFinishedRecord(record) || !turnId) return
  record.turn_id = turnId
  const timing = state.turnTimings?.[turnId]
  if (timing && isFinalStatus(timing.status)) {
    const items = state.items.filter(({ id }) => turnIdOf(id) === turnId)
    // The end of a long answer is kept: of 12,000 characters the first 2,000 are dropped. A
    // reported summary is not cut here.
    record.summary = record.reported_result?.summary ?? lastAnswer(items).slice(-maxSummaryLength)
    record.artifacts = record.reported_result?.artifacts ?? artifactsOf(record, items)
    // Has to follow the summary, which outcomeOf reads from the record.
    record.state = endStateOf(record, timing.status)
    record.finished_at = (timing.completedAt ?? nowMs) / 1000
  } else if (state.turnId === turnId) record.state = isWaiting ? 'waiting_input' : 'running'
  else return
  record.updated_at = nowMs / 1000
}

function findTurnId({ turn_id, operation_id }: RemoteTaskRecord, { items }: ConversationState): string | undefined {
  if (turn_id) return turn_id
  const message = items.find(item => item.type === 'userMessage' && item.clientId === `mobile-send_${operation_id}`)
  // An id without a colon yields no turn, and a later update looks again.
  return message?.id.includes(':') ? turnIdOf(message.id) : undefined
}

function lastAnswer(items: DisplayItem[]): string {
  return items.findLast(({ type, text }) => type === 'agentMessage' && text?.trim())?.text ?? ''
}

function artifactsOf({ id }: RemoteTaskRecord, items: DisplayItem[]): ResultArtifact[] {
  // A path that several items deliver counts once, before the limit of 50 applies.
  const paths = new Set(items.flatMap(({ deliverables = [] }) => deliverables.map(({ path }) => path)))
  return [...paths]
    .slice(0, maxArtifacts)
    .map((path, index) => ({ id: `${id}-${index}`, kind: 'local-file', role: 'result', ref: path, label: path }))
}

function endStateOf(record: RemoteTaskRecord, status: FinalStatus): FinishedState {
  if (status === 'completed') return outcomeOf(record)
  return status === 'failed' ? 'failed' : 'cancelled'
}

function outcomeOf({ reported_result: reported, summary, result_required }: RemoteTaskRecord): FinishedState {
  // A report decides even with an empty summary. Without one, an empty summary gives
  // `waiting_result` if a result is required, and `success` otherwise.
  if (reported) return reported.status === 'missing' ? 'waiting_result' : reported.status
  return !summary && result_required ? 'waiting_result' : 'success'
}
