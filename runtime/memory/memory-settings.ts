/*
 * Picks the memory settings out of the whole settings tree, filling in defaults for most of them.
 */
import * as v from 'valibot'
import type { SettingsTree } from '../config/overrides.ts'

/**
 * The feature must be exactly `true` and both models must be named. If one of these is missing or
 * a value has the wrong type, the whole result is undefined, not a partial one.
 */
const schema = v.object({
  features: v.object({ memories: v.literal(true) }),
  memories: v.object({
    generate_memories: v.optional(v.boolean(), false),
    use_memories: v.optional(v.boolean(), false),
    dedicated_tools: v.optional(v.boolean(), false),
    extract_model: v.string(),
    consolidation_model: v.string(),
    consolidation_reasoning_effort: v.optional(v.string()),
    min_rollout_idle_hours: v.optional(v.number(), 6),
    max_rollouts_per_startup: v.optional(v.number(), 2),
  }),
})

export type MemorySettings = v.InferOutput<typeof schema>['memories']

/** Nothing for a runtime whose turns go without memory. It can still switch and clear the home's. */
export function readMemorySettings(settings: SettingsTree): MemorySettings | undefined {
  const result = v.safeParse(schema, settings)
  return result.success ? result.output.memories : undefined
}
