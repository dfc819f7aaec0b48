/*
 * Finds the threads that an item of a root turn refers to. Sub-agent activities, collaboration
 * tool calls and summary calls each keep thread ids in different fields, so a private finder
 * gathers the raw values and the exported collector turns them into refs. The finder uses the two
 * dynamic-tool helpers to recognise a summary call and decode its answers.
 */
import type { InteractionRef } from '../../../../common/conversation/index.ts'
import type { RuntimeItem } from '../../../../common/runtime/index.ts'
import { fieldsOf, parseJson } from '../../../../lib/pure/records.ts'
import { listOf, textsOfParts } from '../../display/item-text.ts'

const addressingTools = [
  'spawnAgent',
  'sendInput',
  'sendMessage',
  'followupTask',
  'wait',
  'interruptAgent',
  'closeAgent',
  'resumeAgent',
]

/** The children that an item of a root turn is about. */
export function collectInteractionRefs(item: RuntimeItem, rootTurnId: string): InteractionRef[] {
  // The finder may list optional fields unchecked: undefined and empty ids are dropped here, and
  // an id found in several fields of one item gives a single ref.
  const { kind = '', threadIds = [] } = findInteraction(item, rootTurnId) ?? {}
  return [...new Set(threadIds)].flatMap(threadId =>
    typeof threadId === 'string' && threadId
      ? { threadId, itemId: item.id, kind, status: item.status ?? 'unknown' }
      : [],
  )
}

/** What a dynamic tool has answered, if the call succeeded. */
export function answersOf(item: RuntimeItem): Record<string, unknown>[] {
  if (item.type !== 'dynamicToolCall' || !item.success || item.status !== 'completed') return []
  return textsOfParts(item.contentItems, 'inputText').map(text => fieldsOf(parseJson(text)))
}

export function isSummaryCall(item: RuntimeItem): item is RuntimeItem<'dynamicToolCall'> {
  return item.type === 'dynamicToolCall' && item.tool === 'get_subagent_summary' && !item.namespace
}

function findInteraction(item: RuntimeItem, rootTurnId: string): { kind: string; threadIds: unknown[] } | undefined {
  if (item.type === 'subAgentActivity') return { kind: item.kind ?? 'activity', threadIds: [item.agentThreadId] }
  if (item.type === 'collabAgentToolCall' && addressingTools.includes(item.tool)) {
    const result = fieldsOf(typeof item.result === 'string' ? parseJson(item.result) : item.result)
    // An id may stand in the call, in its agent states or in its result, so all of these are
    // merged.
    const threadIds = [
      ...listOf(item.receiverThreadIds),
      ...Object.keys(fieldsOf(item.agentsStates)),
      result.threadId,
      result.agent_id,
      ...listOf(result.receiverThreadIds),
      ...Object.keys(fieldsOf(result.statuses)),
    ]
    return { kind: item.tool, threadIds }
  }
  if (!isSummaryCall(item)) return undefined
  // Answers about another root turn don't count. The thread named in the arguments does, even if
  // the call failed and gave no pages.
  const pages = answersOf(item).filter(page => page.rootTurnId === rootTurnId)
  const records = pages.flatMap(page => [...listOf(page.data), ...listOf(page.reviewedChildren)])
  return { kind: 'readSummary', threadIds: [item.arguments, ...records].map(record => fieldsOf(record).threadId) }
}
