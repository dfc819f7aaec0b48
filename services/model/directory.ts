/** A model as the directory lists it. */
export interface ModelEntry {
  id: string
  display_name: string
  description: string
  max_input_tokens: number
  max_output_tokens?: number
  input_modalities: ('text' | 'image')[]
  apply_patch_tool_type: 'freeform' | null
  supports_search_tool: boolean
  reasoning_efforts?: ('low' | 'high' | 'max')[]
}

export const DEFAULT_MODEL_ID = 'vrd-default'
export const QUICK_MODEL_ID = 'vrd-quick'

/**
 * Shared by both entries below. `satisfies` checks the values against the entry type but keeps
 * each member as present; an annotation of `Partial<ModelEntry>` would make them optional, and the
 * spreads would no longer supply the required members.
 */
const scriptedCapabilities = {
  max_input_tokens: 256_000,
  max_output_tokens: 32_000,
  input_modalities: ['text', 'image'],
  apply_patch_tool_type: 'freeform',
  supports_search_tool: false,
  reasoning_efforts: ['low', 'high', 'max'],
} satisfies Partial<ModelEntry>

/**
 * The entries differ only in id and texts; their limits and abilities are the same.
 */
export const scriptedModels: ModelEntry[] = [
  {
    id: DEFAULT_MODEL_ID,
    display_name: '演示模型',
    description: '按脚本演示：读表格、画图、写报告',
    ...scriptedCapabilities,
  },
  {
    id: QUICK_MODEL_ID,
    display_name: '演示模型（快速）',
    description: '同一套脚本，不模拟逐字输出的节奏',
    ...scriptedCapabilities,
  },
]
