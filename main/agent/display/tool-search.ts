import type { ToolSearchRecord } from '../../../common/conversation/index.ts'
import { fieldsOf, isTextBetween, parseJson } from '../../../lib/pure/records.ts'
import { clipItemText, type ItemFields, listOf } from './item-text.ts'

type FoundTool = ToolSearchRecord['tools'][number]

const maxListedTools = 100

/** From the item of `rawResponseItem/completed`, when it is a search for tools or its output. */
export function toolSearchInteraction(
  rawItem: unknown,
  turnId: string,
  fallbackId: string,
): ToolSearchRecord | undefined {
  const item = fieldsOf(rawItem)
  if (item.type !== 'tool_search_call' && item.type !== 'tool_search_output') return undefined
  const callId = clipItemText(item.call_id, 256) || clipItemText(item.id, 256) || fallbackId
  const args = isTextBetween(item.arguments, 0, 20_000) ? parseJson(item.arguments) : item.arguments
  const search = { id: `${turnId}:search:${callId}`, turnId, query: clipItemText(fieldsOf(args).query, 2000) }
  if (item.type === 'tool_search_output') return { ...search, ...outputOf(item) }
  return { ...search, status: item.status === 'failed' ? 'failed' : 'started', tools: [] }
}

function outputOf({ status, tools }: ItemFields): Omit<ToolSearchRecord, 'id' | 'turnId' | 'query'> {
  const entries = foundTools(tools)
  const named = entries.filter(tool => tool !== undefined)
  const listed = {
    tools: named.slice(0, maxListedTools),
    hasOutput: true,
    ...(named.length > maxListedTools && { truncated: true }),
  }
  const isComplete = status === 'completed' && Array.isArray(tools) && named.length === entries.length
  if (!isComplete) return { ...listed, status: status === 'failed' ? 'failed' : 'unconfirmed' }
  return { ...listed, status: named.length > 0 ? 'success' : 'empty', count: named.length }
}

/** An entry without a name gives `undefined`. */
function foundTools(entries: unknown, source?: string): (FoundTool | undefined)[] {
  return listOf(entries).flatMap(entry => {
    const { type, name, tools, description } = fieldsOf(entry)
    if (type === 'namespace' && Array.isArray(tools)) return foundTools(tools, clipItemText(name, 200))
    if (typeof name !== 'string') return undefined
    return {
      name: clipItemText(name, 200),
      ...(source && { source }),
      ...(typeof description === 'string' && { description: clipItemText(description, 400) }),
    }
  })
}

/** Call and output may arrive in either order: the call has the query, the output all the rest. */
export function mergeToolSearch(stored: ToolSearchRecord | undefined, next: ToolSearchRecord): ToolSearchRecord {
  const kept = stored?.hasOutput && !next.hasOutput ? stored : next
  return { ...kept, query: next.query || stored?.query || '' }
}
