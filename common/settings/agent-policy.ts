import * as v from 'valibot'
import { isIntegerBetween } from '../../lib/pure/records.ts'

export const agentEfforts = ['low', 'medium', 'high'] as const
export type AgentEffort = (typeof agentEfforts)[number]

export const subagentLimits = { min: 1, max: 20, default: 10 } as const

const effortSchema = v.picklist(agentEfforts)
const agentPolicySchema = v.object({
  version: v.literal(1),
  multiAgentVersion: v.picklist(['v1', 'v2']),
  memoryVersion: v.picklist(['v1', 'v2']),
  maxConcurrentSubagents: v.custom<number>(isSubagentLimit),
})

/** What a session was started with, and keeps whatever the settings say later. */
export type AgentPolicy = v.InferOutput<typeof agentPolicySchema>

export function isAgentEffort(value: unknown): value is AgentEffort {
  return v.is(effortSchema, value)
}

export function normalizeAgentEffort(value: unknown): AgentEffort {
  return isAgentEffort(value) ? value : 'medium'
}

const modelEfforts = { low: 'low', medium: 'high', high: 'max' } as const

/** The user chooses among low, medium and high; the models call the same three steps low, high and max. */
export function mapAgentEffort(value: unknown): (typeof modelEfforts)[AgentEffort] {
  return modelEfforts[normalizeAgentEffort(value)]
}

export function isSubagentLimit(value: unknown): value is number {
  return isIntegerBetween(value, subagentLimits.min, subagentLimits.max)
}

export function normalizeSubagentLimit(value: unknown): number {
  return isSubagentLimit(value) ? value : subagentLimits.default
}

export function validateAgentPolicy(policy: unknown): AgentPolicy | undefined {
  if (policy === undefined) return undefined
  const parsed = v.safeParse(agentPolicySchema, policy)
  if (!parsed.success) throw new Error('INVALID_AGENT_POLICY')
  return parsed.output
}

/** The policy of a new session. */
export function makeAgentPolicy(maxConcurrentSubagents: unknown): AgentPolicy {
  return {
    version: 1,
    multiAgentVersion: 'v2',
    memoryVersion: 'v2',
    maxConcurrentSubagents: normalizeSubagentLimit(maxConcurrentSubagents),
  }
}
