/*
 * Gives components below the provider the names and symbols of sub-agents, and a way to open one.
 * `knownAgentsOf` boils an agent tree down to a lookup by thread id, the provider shares it, and
 * `useSubAgentNames` reads it. `agentNameOf` then settles on a name even for a thread that isn't
 * known yet.
 */
import { createContext, type ReactNode, use, useMemo } from 'react'
import type { AgentSymbol, AgentTreeView } from '../../../common/conversation/index.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { AgentSymbolGlyph } from '../symbols/agent-symbol-glyph.tsx'

/** By thread id: the sub-agents that are known to belong to this conversation. */
export type KnownAgents = Partial<Record<string, { name: string; symbol?: AgentSymbol }>>

interface SubAgentNames {
  known: KnownAgents
  /** Shows that sub-agent's conversation. Rejects with the words to show. */
  open: (threadId: string) => Promise<unknown>
}

const SubAgentNameContext = createContext<SubAgentNames>({
  known: {},
  // Holds outside a provider: nobody is known, and a click ends in an error instead of doing
  // nothing.
  open: () => Promise.reject(new Error('子智能体归属尚未同步')),
})

export const openingFailedText = '子智能体暂时无法打开'

/** It takes the names and not the tree, which changes with every token of a sub-agent. */
export function SubAgentNameProvider({ known, open, children }: SubAgentNames & { children: ReactNode }) {
  return <SubAgentNameContext value={useMemo(() => ({ known, open }), [known, open])}>{children}</SubAgentNameContext>
}

export const useSubAgentNames = (): SubAgentNames => use(SubAgentNameContext)

export function knownAgentsOf(tree: AgentTreeView | null | undefined): KnownAgents {
  if (!tree) return {}
  const { rootThreadId, summary, nodes, symbolsByThreadId } = tree
  // A summary of another root thread is ignored, as its agents don't belong to this conversation.
  const summarized = summary?.rootThreadId === rootThreadId ? summary.turns : []
  // Order matters, because a later entry for the same thread replaces an earlier one. If a turn
  // calls t1 "A" and its node says "B", the result is "B". Nodes count only when they are direct
  // children of the root.
  const named = [
    ...summarized.flatMap(({ children, participants }) => [...children, ...participants]),
    ...nodes.filter(node => node.parentThreadId === rootThreadId).map(node => ({ ...node, name: node.displayName })),
  ]
  return Object.fromEntries(
    named.map(({ threadId, name }) => [threadId, { name, symbol: symbolsByThreadId[threadId] }]),
  )
}

export function agentNameOf(known: KnownAgents, threadId: string, agentPath = ''): string {
  // `||` and not `??`, so that an empty name also falls through to the path and then to the
  // placeholder.
  return known[threadId]?.name || lastSegment(agentPath) || '名称待同步'
}

export function SubAgentSourceName({ threadId, name }: { threadId: string; name: string }) {
  // A known agent's name wins over the `name` passed in, which covers the time before it is known.
  const agent = useSubAgentNames().known[threadId]
  return (
    <b className="vrd-subagent-source">
      {agent && <AgentSymbolGlyph identity={agent.symbol} size={16} />}
      {agent?.name || name}
    </b>
  )
}
