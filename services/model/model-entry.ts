export const defaultModelId = 'vrd-default'

/** A model as the directory lists it. */
export interface ModelEntry {
  id: string
  display_name: string
  description: string
  max_input_tokens: number
  input_modalities: ('text' | 'image')[]
  apply_patch_tool_type: 'freeform' | null
  supports_search_tool: boolean
  reasoning_efforts?: ('low' | 'high' | 'max')[]
}
