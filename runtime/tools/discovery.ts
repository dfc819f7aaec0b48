import * as v from 'valibot'
import { newId } from '../../lib/pure/clock.ts'
import type { Core } from '../core.ts'
import { declare } from '../model/request.ts'
import type { ActiveTurn } from '../turns/active-turn.ts'
import { readArguments } from './arguments.ts'
import type { Tool } from './tool.ts'

const mostFound = 8
const querySchema = v.object({ query: v.pipe(v.string(), v.maxLength(2000)) })

export const keyOf = ({ namespace, name }: Tool): string => (namespace ? `${namespace.name}.${name}` : name)

/** Keeps rarely needed tools out of every request until the model asks for them. */
export function discoveryTool({ connection }: Core, turn: ActiveTurn, deferred: Tool[]): Tool {
  const groups = new Set(deferred.flatMap(tool => tool.namespace?.description ?? []))

  /** The client draws a search from these two records. */
  function report(query: string, found: Tool[]): void {
    const common = { call_id: newId(), status: 'completed' }
    for (const item of [
      { type: 'tool_search_call', ...common, arguments: { query } },
      { type: 'tool_search_output', ...common, tools: declare(found) },
    ]) {
      connection.notify('rawResponseItem/completed', { ...turn.key, item })
    }
  }

  return {
    name: 'discover_tools',
    description: [
      'Finds further tools and makes them callable from your next step on.',
      ...groups,
      `They are: ${deferred.map(tool => tool.name).join(', ')}.`,
    ].join('\n'),
    parameters: {
      type: 'object',
      properties: { query: { type: 'string', description: 'Tool names, or a few English words on what you need.' } },
      required: ['query'],
    },
    async run(input) {
      const { query } = readArguments(querySchema, input)
      const found = search(deferred, query)
      turn.remember([{ type: 'discovery', toolKeys: found.map(keyOf) }])
      if (turn.thread.settings.reportsRawItems) report(query, found)
      if (found.length === 0) return { text: 'No tool matches. Ask for one by its name.' }
      return { text: `Now callable: ${found.map(tool => tool.name).join(', ')}.` }
    },
  }
}

/** Whoever names tools gets just those. Otherwise a word in a name counts more than one in a description. */
function search(tools: Tool[], query: string): Tool[] {
  const names: string[] = query.match(/[\w-]+/g) ?? []
  const named = tools.filter(tool => names.includes(tool.name))
  if (named.length > 0) return named
  const words = query.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu) ?? []
  const hitsIn = (text: string) => words.filter(word => text.toLowerCase().includes(word)).length
  const ranked = tools
    .map(tool => ({ tool, score: 3 * hitsIn(tool.name) + hitsIn(tool.description) }))
    .sort((a, b) => b.score - a.score)
  // Half of the best score keeps out the tools that share only a word like "the".
  const leastScore = Math.max(1, (ranked[0]?.score ?? 0) / 2)
  return ranked.flatMap(({ tool, score }) => (score >= leastScore ? [tool] : [])).slice(0, mostFound)
}
