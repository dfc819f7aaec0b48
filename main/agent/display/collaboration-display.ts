/*
 * Turns runtime items about sub-agents into timeline items. For a tool call, the raw fields are
 * first narrowed into one record, from which the card, the detail and the input and output
 * payloads are all derived; an activity is built directly from its few texts. Both paths reduce
 * the status to a state, which then picks the label from the table of that path. The timeout
 * calculation at the end stands apart and depends on the call's arguments alone.
 */
import {
  type CollabPayload,
  type DisplayItem,
  isFinalStatus,
  type ToolDisplay,
} from '../../../common/conversation/index.ts'
import { fieldsOf, isIntegerBetween, isRecord, lookUp } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { clipItemText, type ItemFields, isPendingStatus, listOf, oneLine, prettyJson } from './item-text.ts'
import { collabToolTitles, subAgentActivityTitles } from './titles.ts'
import { maxFieldLength } from './tool-call-display.ts'

/**
 * Both label tables are keyed by this type, so a state added to ToolDisplay doesn't compile until
 * each table has a label for it.
 */
type CallState = Exclude<ToolDisplay['state'], 'waiting'>

const maxPayloadLength = 100_000
const waitLimitsMs = { default: 30_000, min: 10_000, max: 3_600_000 }

const callStatuses: Record<CallState, string> = {
  failed: '调用失败',
  interrupted: '调用已停止',
  running: '执行中',
  completed: '已完成',
  unknown: '状态未确认',
}

const activityStatuses: Record<CallState, string> = {
  failed: '记录失败',
  interrupted: '记录已停止',
  running: '正在记录',
  completed: '活动已记录',
  unknown: '记录状态未确认',
}

export function collaborationCallDisplay(item: ItemFields): DisplayItem {
  const call = readCall(item)
  const { tool, status, receiverThreadIds, agentsStates } = call
  const state = stateOf(status)
  // Taken from the reported states and not from the receivers, so the two lists may differ while
  // some agents haven't answered.
  const respondingThreadIds = Object.keys(agentsStates)
  return {
    id: clipItemText(item.id),
    type: 'collabAgentToolCall',
    text: tool,
    status,
    detail: clipItemText(prettyJson(call)),
    toolDisplay: {
      title: lookUp(collabToolTitles, tool) ?? '子智能体工具调用',
      state,
      status: callStatuses[state],
      fields: receiverThreadIds.length > 0 ? [{ label: '接收方', value: receiverThreadIds.join('\n') }] : [],
    },
    collabToolCall: {
      input: payloadOf(call.arguments, inputSummaryOf(call)),
      output: payloadOf(call.result, respondingThreadIds.length > 0 ? { receiverThreadIds, agentsStates } : {}),
      pending: state === 'running',
      tool,
      receiverThreadIds,
      respondingThreadIds,
    },
  }
}

function readCall(item: ItemFields) {
  // Each state is rebuilt with its status and message only, so other members that the runtime
  // reports about an agent don't reach the detail or the output summary.
  const states = Object.entries(fieldsOf(item.agentsStates)).map(([id, state]) => [id, agentStateOf(state)] as const)
  return {
    tool: clipItemText(item.tool),
    status: clipItemText(item.status),
    senderThreadId: item.senderThreadId,
    receiverThreadIds: listOf(item.receiverThreadIds).filter(id => typeof id === 'string'),
    prompt: item.prompt,
    model: item.model,
    reasoningEffort: item.reasoningEffort,
    arguments: item.arguments,
    result: item.result,
    agentsStates: Object.fromEntries(states),
  }
}

function agentStateOf(state: unknown) {
  const { status, message } = fieldsOf(state)
  // A null message is kept as reported, while a missing one or one of another kind is left out.
  return {
    ...(typeof status === 'string' && { status }),
    ...((typeof message === 'string' || message === null) && { message }),
  }
}

function inputSummaryOf({ tool, prompt, receiverThreadIds, model, reasoningEffort }: ReturnType<typeof readCall>) {
  return {
    ...(typeof prompt === 'string' && prompt !== '' && { prompt }),
    // The receiver of a spawn is its result.
    ...(tool !== 'spawnAgent' && receiverThreadIds.length > 0 && { receiverThreadIds }),
    ...(typeof model === 'string' && { model }),
    ...(typeof reasoningEffort === 'string' && { reasoningEffort }),
  }
}

/**
 * Prefers what the runtime recorded and falls back on the summary. Null and undefined count as not
 * recorded, but 0, false and an empty string are recorded values. With nothing recorded and an
 * empty summary, the source is 'missing'.
 */
function payloadOf(recorded: unknown, summary: object): CollabPayload {
  const isRecorded = recorded !== undefined && recorded !== null
  if (!isRecorded && Object.keys(summary).length === 0) return { text: '', truncated: false, source: 'missing' }
  const json = prettyJson(recorded ?? summary)
  const source = isRecorded ? 'recorded' : 'summary'
  // The flag compares the full length before the cut: JSON of 100,001 characters is marked as
  // truncated, JSON of 100,000 is not.
  return { text: cutText(json, maxPayloadLength), truncated: json.length > maxPayloadLength, source }
}

export function subAgentActivityDisplay(item: ItemFields): DisplayItem {
  const id = clipItemText(item.id)
  const type = 'subAgentActivity'
  // An activity that comes without a status is taken as completed, so its card says that it was
  // recorded.
  const status = clipItemText(item.status) || 'completed'
  const kind = clipItemText(item.kind)
  const agentThreadId = clipItemText(item.agentThreadId)
  const agentPath = clipItemText(item.agentPath)

  // Kept apart from the title because an unknown kind gets a generic title, while the activity
  // field below then shows the kind itself.
  const knownTitle = lookUp(subAgentActivityTitles, kind)
  const title = knownTitle ?? '子智能体活动'
  const state = stateOf(status)
  const fields = [
    activityField('智能体', lastSegment(agentPath)),
    activityField('活动', knownTitle ?? kind),
    activityField('任务路径', agentPath),
    activityField('会话标识', agentThreadId),
  ]
  // Empty texts become null in the detail, but stay empty strings in the subAgentActivity member.
  const recorded = { kind: kind || null, agentThreadId: agentThreadId || null, agentPath: agentPath || null }
  return {
    id,
    type,
    text: title,
    status,
    toolDisplay: { title, state, status: activityStatuses[state], fields },
    detail: clipItemText(prettyJson({ id, type, ...recorded, status })),
    subAgentActivity: { kind, agentThreadId, agentPath },
  }
}

function activityField(label: string, text: string) {
  const line = oneLine(text) || '未记录'
  // The ellipsis comes on top of the limit, so a shortened value can be one character longer than
  // maxFieldLength.
  return { label, value: line.length > maxFieldLength ? `${cutText(line, maxFieldLength)}…` : line }
}

function stateOf(status: string): CallState {
  // A final status is itself the name of a state and is returned as it is. One that is neither
  // final nor pending becomes 'unknown', so new runtime statuses still find a label.
  if (isFinalStatus(status)) return status
  return isPendingStatus(status) ? 'running' : 'unknown'
}

/** How long the runtime lets a `wait` call last, in milliseconds. Nothing for arguments that it refuses. */
export function agentWaitTimeout(args: unknown): number | undefined {
  if (!isRecord(args)) return undefined
  // Only null or undefined takes the default of 30,000. A 0 is kept here and raised to the minimum
  // below.
  const timeoutMs = args.timeout_ms ?? waitLimitsMs.default
  const isAccepted = isIntegerBetween(timeoutMs, Number.MIN_SAFE_INTEGER, waitLimitsMs.max)
  // Too short is raised, too long is refused: 5,000 gives 10,000, a negative integer also gives
  // 10,000, and 4,000,000 gives undefined.
  return isAccepted ? Math.max(timeoutMs, waitLimitsMs.min) : undefined
}
