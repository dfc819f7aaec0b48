/*
 * Works out the settings of a thread or of a single turn by laying a request's values over the
 * stored ones. A thread request goes through applySettings and then withResolvedRoots, since a new
 * folder or policy can change the roots. turnSettingsOf serves the start of a turn and falls back
 * from the request to the thread, and for model and effort to the runtime's config as well. The
 * functions return new objects and leave storing to their callers.
 */
import * as v from 'valibot'
import { type CheckedParams, sandboxPolicyOf } from '../../common/runtime/index.ts'
import type { RuntimeConfig } from '../config/config.ts'
import { resolveNewRoots, rootNamesOf } from '../sandbox/roots.ts'
import type { Delegation, ThreadSettings, TurnSettings } from '../store/threads.ts'
import { describeIssues } from '../tools/arguments.ts'
import { RpcError } from '../wire/rpc-error.ts'

/** A thread that was given no permissions has the fewest. */
export const defaultSettings: ThreadSettings = {
  model: null,
  effort: null,
  permissions: { approvalPolicy: 'on-request', sandboxPolicy: { type: 'readOnly' } },
  baseInstructions: null,
  developerInstructions: null,
  reportsRawItems: false,
  delegation: null,
}

const delegationSchema = v.union([
  v.literal(false),
  v.object({
    enabled: v.boolean(),
    max_concurrent_threads_per_session: v.pipe(v.number(), v.integer(), v.minValue(1)),
    multi_agent_mode_hint_text: v.optional(v.string()),
  }),
])

/**
 * The dotted name is one flat key, not a path. Keys that aren't listed here are ignored, as
 * v.object does not reject them.
 */
const threadConfigSchema = v.object({
  model_reasoning_effort: v.nullish(v.string()),
  'features.multi_agent_v2': v.optional(delegationSchema),
})

/** What the request leaves out keeps its value. */
export function applySettings(
  current: ThreadSettings,
  params: CheckedParams<'thread/start' | 'thread/resume' | 'thread/fork'>,
): ThreadSettings {
  const config = v.safeParse(threadConfigSchema, params.config ?? {})
  if (!config.success) throw new RpcError(`Invalid config. ${describeIssues(config.issues)}`)
  // Undefined keeps the current delegation, while false switches it off, so the two must stay
  // apart.
  const delegation = config.output['features.multi_agent_v2']
  return {
    ...current,
    model: params.model ?? current.model,
    effort: config.output.model_reasoning_effort ?? current.effort,
    permissions: {
      approvalPolicy: params.approvalPolicy ?? current.permissions.approvalPolicy,
      sandboxPolicy: params.sandbox ? sandboxPolicyOf(params.sandbox) : current.permissions.sandboxPolicy,
    },
    baseInstructions: params.baseInstructions ?? current.baseInstructions,
    developerInstructions: params.developerInstructions ?? current.developerInstructions,
    delegation: delegation === undefined ? current.delegation : delegationOf(delegation),
  }
}

/** Call it whenever a thread may have got a new folder or policy. */
export function withResolvedRoots(settings: ThreadSettings, cwd: string, config: RuntimeConfig): ThreadSettings {
  const { projects, temporary } = rootNamesOf(settings.permissions.sandboxPolicy, cwd, config.commandEnvironment)
  return { ...settings, roots: resolveNewRoots(settings.roots ?? {}, [...projects, ...temporary]) }
}

/**
 * A limit of 4 gives 3 children, and the smallest valid limit, 1, gives 0. False or a disabled
 * object gives null.
 */
function delegationOf(config: v.InferOutput<typeof delegationSchema>): Delegation | null {
  if (config === false || !config.enabled) return null
  // The client counts the root among the threads.
  return { maxChildren: config.max_concurrent_threads_per_session - 1, hint: config.multi_agent_mode_hint_text ?? null }
}

/**
 * With a config effort of medium and a thread effort of low, the turn gets low. Without a config
 * effort it gets null, even if the thread has low, unless the request names one.
 */
export function turnSettingsOf(
  thread: ThreadSettings,
  params: CheckedParams<'turn/start'>,
  config: RuntimeConfig,
): TurnSettings {
  // A user's own endpoint comes without a default effort, and must not get the one that the thread had elsewhere.
  const inheritedEffort = config.reasoningEffort ? (thread.effort ?? config.reasoningEffort) : null
  return {
    model: params.model ?? thread.model ?? config.model ?? null,
    effort: params.effort ?? inheritedEffort,
    permissions: {
      approvalPolicy: params.approvalPolicy ?? thread.permissions.approvalPolicy,
      sandboxPolicy: params.sandboxPolicy ?? thread.permissions.sandboxPolicy,
    },
  }
}
