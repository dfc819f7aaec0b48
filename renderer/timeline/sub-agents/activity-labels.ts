/*
 * Derives the words and the thread ids that the activity strip shows for a timeline item. An item
 * may carry a recorded activity or a tool call, and the functions read both through `kindOf` and
 * `threadsOf`. Items with threads are worded by `subAgentActionLabel`, those without by
 * `plainActionLabel`. Everything is computed from the arguments, with no state kept.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { isSettledAgentStart } from '../turns/process-entries.ts'

const actionLabels = new Map<string, (name: string) => string>([
  ['completed', name => `${name} 子智能体执行结束`],
  ['interacted', name => `与 ${name} 子智能体通信`],
  ['interrupted', name => `${name} 子智能体执行已中断`],
  ['sendInput', name => `向 ${name} 子智能体发送输入`],
  ['sendMessage', name => `向 ${name} 子智能体发送消息`],
  ['followupTask', name => `向 ${name} 子智能体追加任务`],
  ['interruptAgent', name => `中断 ${name} 子智能体`],
  ['closeAgent', name => `关闭 ${name} 子智能体`],
  ['resumeAgent', name => `恢复 ${name} 子智能体`],
])

/**
 * A recorded activity wins over a tool call. An item with neither gets an empty kind, which ends
 * in the general label.
 */
export const kindOf = (item: DisplayItem): string => item.subAgentActivity?.kind ?? item.collabToolCall?.tool ?? ''
export const isUnderWay = (item: DisplayItem): boolean => item.collabToolCall?.pending || item.status === 'inProgress'
const hasFailed = ({ status }: DisplayItem) => status === 'failed' || status === 'interrupted'

export function threadsOf({ subAgentActivity: activity, collabToolCall: call }: DisplayItem): string[] {
  if (activity) return activity.agentThreadId ? [activity.agentThreadId] : []
  if (!call || call.tool === 'listAgents') return []
  // A thread may be both receiver and responder: receivers a, b and responder b give a, b, so no
  // thread gets two buttons from one call.
  return [...new Set([...call.receiverThreadIds, ...call.respondingThreadIds])]
}

/** A start leaves a call and a record, side by side. The record's button stands for both. */
export function isToldByNeighbour(items: readonly DisplayItem[], position: number, threadId: string): boolean {
  // `position` must be an index into this same list, as the neighbours are read from it. With a
  // settled spawn call at 0 and the settled record of that thread at 1, the call is told by its
  // neighbour. The record has no call of its own, so it returns false here and keeps its button.
  const item = items[position]
  if (!item?.collabToolCall || !isSettledAgentStart(item)) return false
  return [items[position - 1], items[position + 1]].some(
    other => other?.subAgentActivity?.agentThreadId === threadId && isSettledAgentStart(other),
  )
}

export function subAgentActionLabel(item: DisplayItem, name: string): string {
  const kind = kindOf(item)
  // A start is worded by how far it got, in the lines below. Other kinds have one phrase, whatever
  // their status.
  if (kind !== 'spawnAgent' && kind !== 'started') return actionLabels.get(kind)?.(name) ?? `${name} 子智能体活动`
  if (isSettledAgentStart(item)) return `启动了 ${name} 子智能体`
  if (isUnderWay(item)) return `正在启动 ${name} 子智能体`
  return `${hasFailed(item) ? '启动未完成' : '启动记录'} ${name} 子智能体`
}

/** For an action that names no sub-agent. */
export function plainActionLabel(item: DisplayItem): string {
  if (kindOf(item) !== 'spawnAgent') return titleWithStatus(item, '子智能体活动')
  if (isUnderWay(item)) return '正在启动子智能体'
  return hasFailed(item) ? '启动子智能体失败' : '子智能体启动记录'
}

export function titleWithStatus({ toolDisplay }: DisplayItem, untitled: string): string {
  return [toolDisplay?.title || untitled, toolDisplay?.status].filter(Boolean).join(' · ')
}

export function actionNote(item: DisplayItem): string | undefined {
  // Failure is checked first, so a failed item whose call is still marked pending doesn't read as
  // running.
  if (hasFailed(item)) return item.status === 'failed' ? '调用失败' : '调用已停止'
  return isUnderWay(item) ? '执行中' : undefined
}
