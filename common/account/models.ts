/**
 * Describes the models offered to an account, checks their ids and finds the label to show. The
 * type of the efforts is derived from this list, so the two cannot drift apart.
 */
export const reasoningEfforts = ['low', 'high', 'max'] as const
export type ReasoningEffort = (typeof reasoningEfforts)[number]

export interface ModelCapabilities {
  maxInputTokens?: number
  maxOutputTokens?: number
  inputModalities?: ('text' | 'image')[]
  applyPatchToolType?: 'freeform' | null
  supportsSearchTool?: boolean
}

/** What the gateway says a model can do. What it leaves open is absent. */
export interface ModelAbilities {
  capabilities?: ModelCapabilities
  reasoningEfforts?: ReasoningEffort[]
}

export interface CatalogModel extends ModelAbilities {
  id: string
  label: string
  description?: string
}

export interface AccountModelCatalog {
  models: CatalogModel[]
  defaultModel: string | null
}

const knownLabels = new Map([
  ['vrd-default', 'DeepSeek-Flash'],
  ['glm-5.3-flash', 'GLM-5.3-Flash'],
])

/**
 * Accepts 1 to 200 characters, the first a letter or digit: `glm-5.3-flash` passes, `/glm` does
 * not.
 */
export function isModelId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9._:/-]{0,199}$/.test(value)
}

/**
 * An id without a known label is shown as it is.
 */
export function modelDisplayLabel(id: string): string {
  return knownLabels.get(id) ?? id
}
