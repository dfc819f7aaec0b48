/*
 * Translates the agent policy into the thread settings for one of two multi-agent versions, with
 * the message board off in both.
 */
import { type AgentPolicy, validateAgentPolicy } from '../../../common/settings/index.ts'
import { delegationHint } from './instructions.ts'

/** The `config` of `thread/start` and `thread/resume`. */
export function multiAgentRuntimeConfig(policy: AgentPolicy): Record<string, unknown> {
  // Called for its check alone; the result isn't used.
  validateAgentPolicy(policy)
  if (policy.multiAgentVersion === 'v1') {
    return { 'features.multi_agent_v2': false, 'features.agent_message_board': false }
  }
  // With three concurrent subagents allowed, the thread limit below becomes four. Both depth
  // settings are 1.
  return {
    'features.multi_agent_v2': {
      enabled: true,
      // The root counts as one.
      max_concurrent_threads_per_session: policy.maxConcurrentSubagents + 1,
      max_spawn_depth: 1,
      expose_spawn_agent_model_overrides: false,
      non_code_mode_only: true,
      tool_namespace: 'collaboration',
      multi_agent_mode_hint_text: delegationHint,
    },
    'features.agent_message_board': false,
    'agents.max_depth': 1,
  }
}
