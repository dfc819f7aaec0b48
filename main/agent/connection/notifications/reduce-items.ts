/*
 * Computes the next version of the timeline's items from deltas, patch updates and finished items,
 * and decides which arrivals are too late to show. A caller finds the previous item by id, passes
 * it to one of the `after` or `with` functions and puts the result back with `withItem`. Untouched
 * items keep their identity, so a changed reference marks a changed item. Text is held to a
 * maximum length on every streaming path.
 */
import { type DisplayItem, turnIdOf } from '../../../../common/conversation/index.ts'
import type { RuntimeItem, RuntimeNotification } from '../../../../common/runtime/index.ts'
import { isIntegerBetween } from '../../../../lib/pure/records.ts'
import { truncateFileChanges } from '../../display/file-changes.ts'
import { clipItemText, isNonBlank, maxItemTextLength } from '../../display/item-text.ts'

// Pure: each of these returns a new item or list, and leaves what it was given as it is.

const deltaTypes = {
  'item/agentMessage/delta': 'agentMessage',
  'item/plan/delta': 'plan',
  'item/commandExecution/outputDelta': 'commandExecution',
  'item/reasoning/summaryTextDelta': 'reasoning',
  'item/reasoning/textDelta': 'reasoning',
} as const

export type Delta = RuntimeNotification<keyof typeof deltaTypes>
type Reasoning = NonNullable<DisplayItem['reasoning']>

/**
 * Without a limit, one huge index would make `withReasoningDelta` allocate a list of that size.
 */
const lastPartIndex = 1023

export function isDelta(message: RuntimeNotification): message is Delta {
  // `hasOwn` keeps names inherited from `Object.prototype` from passing as methods.
  return Object.hasOwn(deltaTypes, message.method)
}

/** From the end, where a running turn's items are. */
export function findItem(items: readonly DisplayItem[], id: string): DisplayItem | undefined {
  return items.findLast(item => item.id === id)
}

export function withItem(items: readonly DisplayItem[], item: DisplayItem): DisplayItem[] {
  const index = items.findLastIndex(({ id }) => id === item.id)
  // A known item keeps its place, a new one goes to the end. `with` copies the list instead of
  // changing it.
  return index < 0 ? [...items, item] : items.with(index, item)
}

export function afterDelta(previous: DisplayItem | undefined, id: string, { method, params }: Delta): DisplayItem {
  // A delta may come before its item's start. The empty status marks such an item as still open,
  // which `withReasoningClosed` relies on.
  const item = previous ?? { id, type: deltaTypes[method], text: '', status: '' }
  const delta = clipItemText(params.delta)
  switch (method) {
    case 'item/commandExecution/outputDelta':
      // Output keeps its newest end, unlike the other texts, which are clipped by `clipItemText`.
      return { ...item, detail: ((item.detail ?? '') + delta).slice(-maxItemTextLength) }
    case 'item/reasoning/textDelta':
      return withReasoningDelta(item, 'content', params.contentIndex ?? 0, delta)
    case 'item/reasoning/summaryTextDelta':
      return withReasoningDelta(item, 'summary', params.summaryIndex ?? 0, delta)
    default:
      return { ...item, text: clipItemText(item.text + delta) }
  }
}

/** A finished reasoning item may come without the parts that were streamed. */
export function withStreamedReasoning(item: DisplayItem, previous: DisplayItem | undefined): DisplayItem {
  if (!item.reasoning || !previous) return item
  const streamed = reasoningOf(previous)
  // Content and summary are judged separately: a finished item with a summary but blank content
  // keeps its summary and takes the streamed content.
  const partsOf = (list: keyof Reasoning) => (item.reasoning?.[list].some(isNonBlank) ? item.reasoning : streamed)[list]
  return withReasoning(item, { content: partsOf('content'), summary: partsOf('summary') })
}

/** Returns nothing when the patch is over, or its item didn't announce one. */
export function afterPatchUpdate(previous: DisplayItem | undefined, id: string, changes: unknown) {
  // With no previous item a new one is begun, so an update may come before the start.
  if (previous && (!previous.fileChange || isPatchOver(previous))) return undefined
  const item = previous ?? { id, type: 'fileChange', text: '', status: 'inProgress' }
  return { ...item, fileChange: truncateFileChanges(changes) }
}

/**
 * Gives reasoning that is still open in this turn the given status. Items of other turns or with a
 * settled status are returned as they are.
 */
export function withReasoningClosed(items: readonly DisplayItem[], turnId: string, status: string): DisplayItem[] {
  const isOpen = (item: DisplayItem) =>
    item.type === 'reasoning' && ['', 'inProgress'].includes(item.status) && turnIdOf(item.id) === turnId
  return items.map(item => (isOpen(item) ? { ...item, status } : item))
}

interface Arrival {
  isStart: boolean
  isOfCurrentTurn: boolean
  previous: DisplayItem | undefined
}

/** Whether an item comes too late to be shown: it would undo a later state, or belongs to a turn that is over. */
export function isOutdatedItem(item: RuntimeItem, { isStart, isOfCurrentTurn, previous }: Arrival): boolean {
  const status = previous?.status ?? ''
  if (item.type === 'dynamicToolCall' && item.tool === 'report_deliverables') {
    return !isOfCurrentTurn || ['completed', 'failed'].includes(status)
  }
  if (item.type === 'fileChange') {
    // A start must belong to the current turn and not reopen a finished patch. A completion from
    // an earlier turn is accepted only if its item is already shown.
    return isStart
      ? !isOfCurrentTurn || (previous !== undefined && isPatchOver(previous))
      : !isOfCurrentTurn && !previous
  }
  const isWait = item.type === 'collabAgentToolCall' && item.tool === 'wait'
  // A wait that has ended must not become pending again. Types not handled above are never
  // outdated.
  return isStart && isWait && ['completed', 'failed', 'interrupted'].includes(status)
}

function isPatchOver({ status }: DisplayItem): boolean {
  return ['completed', 'failed', 'declined'].includes(status)
}

function withReasoningDelta(item: DisplayItem, list: keyof Reasoning, index: number, delta: string): DisplayItem {
  const reasoning = reasoningOf(item)
  // The parts of one list share the limit: with 190,000 of 200,000 characters used, a delta of
  // 15,000 is cut to 10,000.
  const room = maxItemTextLength - reasoning[list].reduce((length, part) => length + part.length, 0)
  if (!isIntegerBetween(index, 0, lastPartIndex) || room <= 0) return item
  // Builds a new list, so the previous item's parts stay unchanged. Index 2 on an empty list gives
  // three empty strings before the delta is added.
  const parts = Array.from(
    { length: Math.max(index + 1, reasoning[list].length) },
    (_, at) => reasoning[list][at] ?? '',
  )
  parts[index] += delta.slice(0, room)
  return withReasoning(item, { ...reasoning, [list]: parts })
}

function reasoningOf({ reasoning, text }: DisplayItem): Reasoning {
  // Text without parts is taken as a summary, or the first delta would make it disappear.
  return reasoning ?? { content: [], summary: text ? [text] : [] }
}

function withReasoning(item: DisplayItem, reasoning: Reasoning): DisplayItem {
  const { content, summary } = reasoning
  // `text` is derived from the parts: content if some of it is not blank, otherwise the summary.
  return { ...item, reasoning, text: clipItemText((content.some(isNonBlank) ? content : summary).join('\n')) }
}
