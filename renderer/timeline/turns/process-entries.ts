/*
 * Sorts a turn's items into the entries that the timeline draws: single items, folded groups of
 * tool calls, and sub-agent activities. Each item first becomes an entry of its own in `entryOf`.
 * `continues` then decides whether it joins the entry before it, so only neighbours are ever put
 * together.
 */
import type { DisplayItem } from '../../../common/conversation/index.ts'

/** What is drawn as one thing. Its id stays while the turn grows, and is the key of its open state. */
export interface TimelineEntry {
  id: string
  kind: 'item' | 'group' | 'activity'
  items: [DisplayItem, ...DisplayItem[]]
}

export interface GroupingOptions {
  /** Tool calls aren't folded. */
  disabled?: boolean
  subAgentActivities?: boolean
}

const processToolKinds = ['commandExecution', 'fileChange', 'dynamicToolCall', 'mcpToolCall', 'webSearch']

export function groupProcessItems(
  items: readonly DisplayItem[],
  namespace: string,
  options: GroupingOptions = {},
): TimelineEntry[] {
  const entries: TimelineEntry[] = []
  // A Map keeps a key at its first place but takes the last value: c0, c1 and a newer c0 come out
  // as the newer c0, then c1.
  for (const item of new Map(items.map(item => [item.id, item])).values()) {
    if (isEmptyMessage(item)) continue
    const entry = entryOf(item, namespace, options)
    const last = entries.at(-1)
    // Only the item is added. The entry keeps the id made from its first item, so its open state
    // survives growth.
    if (last && continues(last, entry)) last.items.push(item)
    else entries.push(entry)
  }
  return entries
}

function entryOf(item: DisplayItem, namespace: string, options: GroupingOptions): TimelineEntry {
  const items: TimelineEntry['items'] = [item]
  // Comes before the folding test, so `disabled` has no effect on activities.
  if (options.subAgentActivities && (item.subAgentActivity || item.collabToolCall)) {
    return { id: isSettledAgentStart(item) ? `agent-starts:${namespace}:${item.id}` : item.id, kind: 'activity', items }
  }
  const needsTheUser = item.toolDisplay?.state === 'waiting' || Boolean(item.questions?.length)
  const folds = !options.disabled && processToolKinds.includes(item.type) && !needsTheUser
  return folds
    ? { id: `process-group:${namespace}:${item.id}`, kind: 'group', items }
    : { id: item.id, kind: 'item', items }
}

/**
 * Reasoning joins a group that already stands but can't begin one, since `entryOf` makes it a
 * single item.
 */
function continues(last: TimelineEntry, { kind, items: [item] }: TimelineEntry): boolean {
  if (last.kind === 'group') return kind === 'group' || item.type === 'reasoning'
  if (last.kind !== 'activity' || kind !== 'activity') return false
  // Looking at the first item is enough: an activity grows only by settled starts.
  return isSettledAgentStart(last.items[0]) && isSettledAgentStart(item)
}

function isEmptyMessage({ type, text, questions, images, files, attachments, deliverables }: DisplayItem): boolean {
  const carried = [questions, images, files, attachments, deliverables]
  // A blank message that carries an image or a question, for example, is kept.
  return type === 'agentMessage' && text.trim() === '' && !carried.some(list => list?.length)
}

export function isSettledAgentStart({
  status,
  subAgentActivity: activity,
  collabToolCall: call,
}: DisplayItem): boolean {
  if (status !== 'completed') return false
  if (activity?.kind === 'started' && activity.agentThreadId) return true
  return call?.tool === 'spawnAgent' && call.receiverThreadIds.length > 0
}

export function processGroupSummary(items: readonly DisplayItem[]): string {
  const calls = items.filter(({ type }) => processToolKinds.includes(type))
  // Also true without any calls, though a group from `groupProcessItems` begins with one.
  const onlyCommands = calls.every(({ type }) => type === 'commandExecution')
  return onlyCommands ? `执行了 ${calls.length} 次命令` : `调用了 ${calls.length} 次工具`
}

export function liveReasoningId(items: readonly DisplayItem[], running: boolean): string | undefined {
  // Reasoning that something already follows is no longer live, even if its status still says so.
  const last = items.at(-1)
  return running && last?.type === 'reasoning' && last.status === 'inProgress' ? last.id : undefined
}
