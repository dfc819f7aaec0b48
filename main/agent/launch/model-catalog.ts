/*
 * Writes the JSON catalogue that tells the runtime which models exist and what they can do. The
 * settings are checked first, then the chosen model and the memory models each become an entry,
 * and the text is stored under its own hash. Equal settings therefore lead to the same file, and
 * changed ones to a new file beside it. The returned path is what the provider's launch lines
 * point to.
 */
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { baseInstructions } from '../../../common/runtime/index.ts'
import type { AgentPolicy } from '../../../common/settings/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { deepSeekOrigin, type ModelSettings, modelAlias } from './model-settings.ts'

type MultiAgentVersion = AgentPolicy['multiAgentVersion']

/**
 * An upper bound. A model that takes 128,000 input tokens gets 128,000, one that takes 1,000,000
 * gets 272,000, and so does one whose limit is unknown.
 */
const contextWindowTokens = 272_000

/** What is the same for every model. */
const fixedMembers = {
  description: null,
  shell_type: 'unified_exec',
  visibility: 'none',
  supported_in_api: true,
  priority: 99,
  additional_speed_tiers: [],
  service_tiers: [],
  default_service_tier: null,
  availability_nux: null,
  upgrade: null,
  include_skills_usage_instructions: false,
  include_plugin_usage_instructions: false,
  include_apps_usage_instructions: false,
  default_reasoning_summary: 'auto',
  support_verbosity: false,
  default_verbosity: null,
  web_search_tool_type: 'text',
  truncation_policy: { mode: 'bytes', limit: 10_000 },
  supports_image_detail_original: false,
  auto_compact_token_limit: null,
  effective_context_window_percent: 95,
  supports_experimental_context: false,
  use_responses_lite: false,
  node_repl_auto_review_required: false,
  node_repl_disabled: false,
  tool_mode: 'code_mode',
}

/**
 * Fills the placeholder in the instructions template of the one model that has it.
 */
const personalities = {
  personality_default: '',
  personality_friendly: 'You optimize for team morale and being a supportive teammate as much as code quality.',
  personality_pragmatic: 'You are a deeply pragmatic, effective software engineer.',
}

/**
 * Keyed by path: calls with equal text have the same path and needn't each write it.
 */
const writes = new KeyedSingleFlight<string>()

/** Returns the file's path. It is named after its content, so it never changes under a running runtime. */
export async function writeModelCatalog(
  home: string,
  settings: ModelSettings,
  multiAgentVersion?: MultiAgentVersion,
): Promise<string> {
  // The hash covers the whole text, so a change to a fixed member or to the base instructions also
  // gives a new path.
  const text = JSON.stringify(buildModelCatalog(settings, multiAgentVersion))
  const path = resolve(home, 'model-catalogs', `${sha256Hex(text)}.json`)
  return writes.run(path, async () => {
    // An existing file is compared in full and not trusted for its name. A missing or differing
    // one is written, an equal one isn't touched.
    if ((await unlessMissing(readFile(path, 'utf8'))) !== text) await writeAtomic(path, text)
    return path
  })
}

/** Describes the chosen model to the runtime, and after it those that keep the long-term memory. */
export function buildModelCatalog(settings: ModelSettings, multiAgentVersion?: MultiAgentVersion) {
  // Comes first, so that bad settings throw before any file is written.
  checkToolSettings(settings)
  const { memories, memoryCapabilities } = settings
  const models = [entryOf(settings, multiAgentVersion)]
  for (const model of memories ? [memories.extractModel, memories.consolidationModel] : []) {
    // Both members are set even when nothing is known of the model. Otherwise the spread below
    // would lend it the limits and efforts of the chosen model.
    const { capabilities, reasoningEfforts } = memoryCapabilities?.[model] ?? {}
    // Memory models are fixed to v1, whatever version the policy gives the chosen model.
    const entry = entryOf({ ...settings, model, capabilities, reasoningEfforts }, 'v1')
    // Compared after aliasing. If the chosen model also serves the memory, its first entry stays,
    // with its own multi-agent version; if one model does both memory jobs, it is listed once.
    if (!models.some(({ slug }) => slug === entry.slug)) models.push(entry)
  }
  return { models }
}

/**
 * An undefined version is dropped by JSON.stringify, so the entry then has no such member.
 */
function entryOf(settings: ModelSettings, multiAgentVersion: MultiAgentVersion | undefined) {
  const direct = settings.transport === 'direct'
  const slug = modelAlias(settings.model, direct)
  // Tested on the alias, so the gateway's longer id for this model would match as well if the
  // address did.
  const isReferenceProvider = settings.url === deepSeekOrigin && slug === 'deepseek-flash'
  // The defaults replace undefined only. An explicit null for the patch tool is kept and turns it
  // off even for the reference provider.
  const {
    capabilities,
    reasoningEfforts = [],
    apply_patch_tool_type = isReferenceProvider ? 'freeform' : null,
  } = settings
  // Infinity stands for no known limit, so that the minimum falls back to the constant.
  const window = Math.min(contextWindowTokens, capabilities?.maxInputTokens ?? Infinity)
  return {
    slug,
    display_name: slug,
    ...fixedMembers,
    context_window: window,
    max_context_window: window,
    input_modalities: capabilities?.inputModalities ?? ['text', 'image'],
    default_reasoning_level: reasoningEfforts[0] ?? null,
    supported_reasoning_levels: reasoningEfforts.map(effort => ({ effort, description: effort })),
    supports_reasoning_summary_parameter: !direct,
    apply_patch_tool_type,
    experimental_supported_tools: [...new Set(settings.experimental_supported_tools)],
    supports_search_tool: settings.supports_search_tool ?? false,
    multi_agent_version: multiAgentVersion,
    model_messages: modelMessagesOf(slug),
  }
}

function modelMessagesOf(slug: string) {
  // Only this model's template has the placeholder, and only it is given variables; the two must
  // stay together.
  return slug === 'exp-divur-personality'
    ? { instructions_template: `${baseInstructions}\n\n{{ personality }}`, instructions_variables: personalities }
    : { instructions_template: baseInstructions, instructions_variables: null }
}

/**
 * Settings are checked at run time despite their types, and a wrong one throws instead of being
 * corrected.
 */
function checkToolSettings(settings: ModelSettings): void {
  const { experimental_supported_tools: tools = [], supports_search_tool = false, apply_patch_tool_type } = settings
  // An absent list counts as empty, but null is refused. Each name must have 1 to 200 characters.
  if (!Array.isArray(tools) || !tools.every(name => isTextBetween(name, 1, 200))) {
    throw new Error('Invalid experimental_supported_tools')
  }
  if (typeof supports_search_tool !== 'boolean') throw new Error('Invalid supports_search_tool')
  // Undefined and null both become `freeform` for this comparison and pass, so only another value
  // is refused.
  if ((apply_patch_tool_type ?? 'freeform') !== 'freeform') {
    throw new Error('Invalid apply_patch_tool_type; expected freeform or null')
  }
}
