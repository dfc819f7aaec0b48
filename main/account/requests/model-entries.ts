/*
 * Turns the gateway's untyped answer about its models into a catalog, optional memory settings and
 * a web search flag. `parseDirectory` is the way in: it filters the listing, maps entries to
 * catalog models, and then derives the rest from the same answer. Bad input is met with two
 * degrees of strictness: an entry without a valid id is dropped in silence, while one with
 * unusable abilities throws and fails the whole directory. Faulty memory settings just leave
 * memory out.
 */
import * as v from 'valibot'
import {
  type AccountModelCatalog,
  type CatalogModel,
  isModelId,
  type ModelAbilities,
  type ModelCapabilities,
  modelDisplayLabel,
  type ReasoningEffort,
  reasoningEfforts,
} from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { fieldsOf, isRecord } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { Refusal } from '../http/service-answer.ts'

export interface MemoryModels {
  protocolVersion: 1
  version: 2
  extractModel: string
  consolidationModel: string
  consolidationEffort: ReasoningEffort
}

export interface GatewayDirectory {
  catalog: AccountModelCatalog
  memory?: { memories: MemoryModels; memoryCapabilities: Record<string, ModelAbilities> }
  webSearch: boolean
}

type ModelEntry = Record<string, unknown> & { id: string }

export const malformedDirectory: Refusal = ['MODEL_UNAVAILABLE', '模型目录格式无效，请稍后重试。']

const tokenCount = integerFrom(1)

/**
 * Fields may be missing, but a wrong one fails the entry: modalities of ['image'] lack text, an
 * empty list of efforts is too short, and one unknown effort spoils its list. Keys that are not
 * named here are ignored.
 */
const abilityFields = v.object({
  max_input_tokens: v.optional(tokenCount),
  max_output_tokens: v.optional(tokenCount),
  input_modalities: v.optional(
    v.pipe(
      v.array(v.picklist(['text', 'image'])),
      v.check(modalities => modalities.includes('text')),
    ),
  ),
  apply_patch_tool_type: v.nullish(v.literal('freeform')),
  supports_search_tool: v.optional(v.boolean()),
  reasoning_efforts: v.optional(v.pipe(v.array(v.picklist(reasoningEfforts)), v.minLength(1))),
})

const memoryRecord = v.object({
  protocol_version: v.literal(1),
  version: v.literal(2),
  extract_model: v.string(),
  consolidation_model: v.string(),
  consolidation_effort: v.picklist(reasoningEfforts),
})

export function parseDirectory(answer: unknown): GatewayDirectory {
  if (!isRecord(answer) || ('vrd_models' in answer && !Array.isArray(answer.vrd_models))) {
    throw new DesktopError(...malformedDirectory)
  }
  // A `vrd_models` that is present has passed as an array above, so even an empty one wins over
  // `data`. A `data` that is no array counts as an empty list.
  const listed = entriesOf(answer.vrd_models ?? answer.data)
  const models = new Map<unknown, CatalogModel>()
  for (const entry of listed) {
    // The first entry of an id wins, and a later duplicate isn't even parsed here.
    if (!models.has(entry.id)) models.set(entry.id, catalogModelOf(entry))
  }
  // With a and b listed, a default of b is kept, a default of c falls back to a, and an empty
  // listing gives null.
  const defaultModel = (models.get(answer.default_model) ?? listed[0])?.id ?? null
  // Memory finds its models in `data`, even when the catalog was built from `vrd_models`.
  const { memories, web_search } = fieldsOf(answer.capabilities)
  return {
    catalog: { models: [...models.values()], defaultModel },
    memory: memoryOf(memories, entriesOf(answer.data)),
    webSearch: fieldsOf(web_search).version === 1,
  }
}

function entriesOf(list: unknown): ModelEntry[] {
  return Array.isArray(list) ? list.filter(entry => isModelId(entry?.id)) : []
}

function catalogModelOf(entry: ModelEntry): CatalogModel {
  // Anything but a string comes back empty, and spreading an empty string adds no key, so the
  // description is then absent.
  const description = shortened(entry.description, 240)
  return {
    id: entry.id,
    label: shortened(entry.display_name, 80) || modelDisplayLabel(entry.id),
    ...(description && { description }),
    ...parseModelCapabilities(entry),
  }
}

function parseModelCapabilities(entry: ModelEntry): ModelAbilities {
  const { success, output: said } = v.safeParse(abilityFields, entry)
  if (!success) throw new DesktopError('MODEL_UNAVAILABLE', '模型能力配置无效，请联系管理员检查。')
  // The last two fields are compared with undefined, so that a stated null or false survives:
  // `supports_search_tool: false` yields `supportsSearchTool: false`, and not a missing key.
  const capabilities: ModelCapabilities = {
    ...(said.max_input_tokens && { maxInputTokens: said.max_input_tokens }),
    ...(said.max_output_tokens && { maxOutputTokens: said.max_output_tokens }),
    ...(said.input_modalities && { inputModalities: [...new Set(said.input_modalities)] }),
    ...(said.apply_patch_tool_type !== undefined && { applyPatchToolType: said.apply_patch_tool_type }),
    ...(said.supports_search_tool !== undefined && { supportsSearchTool: said.supports_search_tool }),
  }
  // An entry that states no capability gets no `capabilities` key, rather than an empty object.
  return {
    ...(Object.keys(capabilities).length > 0 && { capabilities }),
    ...(said.reasoning_efforts && { reasoningEfforts: [...new Set(said.reasoning_efforts)] }),
  }
}

/** Long-term memory is offered only when the gateway serves both of the models that it names for it. */
function memoryOf(record: unknown, pool: ModelEntry[]): GatewayDirectory['memory'] {
  if (!v.is(memoryRecord, record)) return undefined
  // Both roles may name the same model; `used` then needs just that one entry.
  const ids = [record.extract_model, record.consolidation_model]
  if (!ids.every(id => pool.some(entry => entry.id === id))) return undefined
  const used = pool.filter(entry => ids.includes(entry.id))
  return {
    memories: {
      protocolVersion: 1,
      version: 2,
      extractModel: record.extract_model,
      consolidationModel: record.consolidation_model,
      consolidationEffort: record.consolidation_effort,
    },
    memoryCapabilities: Object.fromEntries(used.map(entry => [entry.id, parseModelCapabilities(entry)])),
  }
}

function shortened(text: unknown, length: number): string {
  // Trimming comes first, so that leading spaces don't use up the length.
  return typeof text === 'string' ? cutText(text.trim(), length) : ''
}
