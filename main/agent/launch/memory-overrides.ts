/*
 * Decides whether a runtime keeps long-term memory and with which models. It takes both a policy
 * and the account's memory models to turn it on; if either is absent, the three switches are
 * written out as false.
 */
import * as v from 'valibot'
import { reasoningEfforts } from '../../../common/account/index.ts'
import type { AgentPolicy } from '../../../common/settings/index.ts'
import type { MemoryModels } from '../../account/index.ts'
import type { Overrides } from './override-lines.ts'

/**
 * At most 200 characters, at least one of which isn't white space.
 */
const modelId = v.pipe(v.string(), v.maxLength(200), v.regex(/\S/))
/**
 * Not strict, so further members are ignored, but another protocol or version number is refused.
 */
const memoryModelsSchema = v.object({
  protocolVersion: v.literal(1),
  version: v.literal(2),
  extractModel: modelId,
  consolidationModel: modelId,
  consolidationEffort: v.picklist(reasoningEfforts),
})

export function memoryRuntimeOverrides(policy: AgentPolicy | undefined, models: MemoryModels | undefined): Overrides {
  if (!policy || !models) {
    return { 'features.memories': false, 'memories.generate_memories': false, 'memories.use_memories': false }
  }
  // Malformed models stop the launch; they don't quietly turn memory off as absent ones do.
  if (!v.is(memoryModelsSchema, models)) throw new Error('INVALID_MEMORY_MODELS')
  return {
    'features.memories': true,
    'memories.version': policy.memoryVersion,
    'memories.dual_write': false,
    'memories.generate_memories': true,
    'memories.use_memories': true,
    'memories.dedicated_tools': true,
    'memories.extract_model': models.extractModel,
    'memories.consolidation_model': models.consolidationModel,
    'memories.consolidation_reasoning_effort': models.consolidationEffort,
    'memories.consolidation_sandbox': 'memory_only',
    'memories.min_rollout_idle_hours': 6,
    'memories.max_rollouts_per_startup': 2,
  }
}
