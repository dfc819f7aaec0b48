import { isAbsolute } from 'node:path'
import * as v from 'valibot'
import { lenient } from '../../lib/pure/lenient.ts'
import { parseJson } from '../../lib/pure/records.ts'
import { secretsFolder } from '../store/secret-answers.ts'
import type { SettingsTree } from './overrides.ts'

export type Environment = Readonly<Record<string, string | undefined>>

export interface ModelProvider {
  baseUrl: string
  headers: Record<string, string>
  /** How long a model may stay silent before its stream counts as broken. */
  idleTimeoutMs: number
}

export interface RuntimeConfig {
  home: string
  /** Every override line as one tree. An extension reads its own keys from here, with a schema of its own. */
  settings: SettingsTree
  /** The runtime's environment without the variables that commands must not see. */
  commandEnvironment: Environment
  /** What sandboxed commands, patches and the image tool can't read. */
  hiddenFolders: string[]
  /** What sandboxed commands and patches can't write, but for a writable root inside. */
  guardedFolders: string[]
  /** Missing in a runtime that only keeps the catalogue. */
  provider: ModelProvider | undefined
  model: string | undefined
  reasoningEffort: string | undefined
  reasoningSummary: string | undefined
  modelCatalogPath: string | undefined
  compactPrompt: string | undefined
  offersPlan: boolean
  offersQuestions: boolean
  retiredTools: ReadonlySet<string>
  /** Whether this process only keeps the catalogue: it runs no turns, so it needs no tool servers. */
  isCatalogue: boolean
}

const defaultIdleTimeoutMs = 14 * 60_000

/** A value of the wrong kind counts as not given: a newer desktop must not keep this runtime from starting. */
const text = lenient(v.string())

const providerSchema = v.object({
  base_url: v.string(),
  env_key: text,
  http_headers: lenient(v.record(v.string(), v.string())),
  stream_idle_timeout_ms: lenient(v.number()),
})

const folders = v.optional(v.array(v.pipe(v.string(), v.check(isAbsolute))), () => [])

const settingsSchema = v.object({
  // Not lenient: it is better not to start than to run with the secrets in the open.
  sandbox: v.optional(v.object({ hidden_folders: folders, guarded_folders: folders }), {}),
  model_provider: text,
  model_providers: lenient(v.record(v.string(), lenient(providerSchema))),
  model: text,
  model_reasoning_effort: text,
  model_reasoning_summary: text,
  model_catalog_json: text,
  compact_prompt: text,
  tools: lenient(v.object({ update_plan: lenient(v.object({ enabled: v.boolean() })) })),
  shell_environment_policy: lenient(v.object({ exclude: v.array(v.string()) })),
  thread_unload_delay_secs: lenient(v.number()),
})

export function readConfig(home: string, settings: SettingsTree, environment: Environment): RuntimeConfig {
  const known = v.parse(settingsSchema, settings)
  const provider = known.model_providers?.[known.model_provider ?? '']
  const hidden = [...(known.shell_environment_policy?.exclude ?? []), provider?.env_key]
  const retired = v.parse(lenient(v.array(v.string())), parseJson(environment.VIRELO_RETIRED_DYNAMIC_TOOLS ?? ''))
  return {
    home,
    settings,
    commandEnvironment: Object.fromEntries(Object.entries(environment).filter(([name]) => !hidden.includes(name))),
    hiddenFolders: [...known.sandbox.hidden_folders, secretsFolder(home)],
    guardedFolders: known.sandbox.guarded_folders,
    provider: provider && providerOf(provider, environment),
    model: known.model,
    reasoningEffort: known.model_reasoning_effort,
    reasoningSummary: known.model_reasoning_summary,
    modelCatalogPath: known.model_catalog_json,
    compactPrompt: known.compact_prompt,
    offersPlan: known.tools?.update_plan?.enabled ?? false,
    offersQuestions: environment.VRD_BLOCKING_HITL === '1',
    retiredTools: new Set(retired),
    isCatalogue: known.thread_unload_delay_secs === 0,
  }
}

function providerOf(table: v.InferOutput<typeof providerSchema>, environment: Environment): ModelProvider {
  const key = table.env_key && environment[table.env_key]
  const headers = Object.entries(table.http_headers ?? {}).map(([name, value]) => [name.toLowerCase(), value])
  return {
    baseUrl: table.base_url.replace(/\/+$/, ''),
    headers: { ...(key && { authorization: `Bearer ${key}` }), ...Object.fromEntries(headers) },
    idleTimeoutMs: table.stream_idle_timeout_ms ?? defaultIdleTimeoutMs,
  }
}
