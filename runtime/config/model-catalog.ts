import { readFile } from 'node:fs/promises'
import * as v from 'valibot'

/** What the runtime needs to know of a model. */
export interface ModelInfo {
  id: string
  /** The part of the window that a request may fill. */
  contextWindowTokens: number
  compactAtTokens: number
  /** The most that one tool result may add to the conversation. */
  toolOutputLimitBytes: number
  takesImages: boolean
  /** Whether patches are offered as free text instead of as a function. */
  takesFreeformPatches: boolean
  takesReasoningSummary: boolean
}

const count = v.pipe(v.number(), v.minValue(1))
const compactAtShare = 0.9
export const bytesPerToken = 4

const entrySchema = v.object({
  slug: v.string(),
  context_window: v.nullish(count, 272_000),
  effective_context_window_percent: v.nullish(count, 95),
  auto_compact_token_limit: v.nullish(count),
  truncation_policy: v.nullish(v.object({ mode: v.string(), limit: count }), { mode: 'bytes', limit: 10_000 }),
  input_modalities: v.nullish(v.array(v.string()), ['text', 'image']),
  apply_patch_tool_type: v.nullish(v.string()),
  supports_reasoning_summary_parameter: v.nullish(v.boolean(), true),
})

const catalogSchema = v.object({ models: v.array(entrySchema) })

/** A model that the catalogue doesn't name gets the defaults. */
export async function readModelInfo(catalogPath: string | undefined, id: string): Promise<ModelInfo> {
  const models = catalogPath ? v.parse(catalogSchema, JSON.parse(await readFile(catalogPath, 'utf8'))).models : []
  const entry = models.find(({ slug }) => slug === id) ?? v.parse(entrySchema, { slug: id })
  const contextWindowTokens = Math.floor((entry.context_window * entry.effective_context_window_percent) / 100)
  const { mode, limit } = entry.truncation_policy
  return {
    id,
    contextWindowTokens,
    compactAtTokens: Math.min(entry.auto_compact_token_limit ?? Infinity, contextWindowTokens * compactAtShare),
    toolOutputLimitBytes: mode === 'tokens' ? limit * bytesPerToken : limit,
    takesImages: entry.input_modalities.includes('image'),
    takesFreeformPatches: entry.apply_patch_tool_type === 'freeform',
    takesReasoningSummary: entry.supports_reasoning_summary_parameter,
  }
}
