import type { ModelRequest } from './model-request.ts'

export const DEFAULT_MODEL_ID = 'vrd-default'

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

/** One event of a stream in the Responses form. */
export interface ModelEvent {
  type: string
  [member: string]: unknown
}

/** What stands behind the gateway. */
export interface Model {
  /** For the console and the developers' page. */
  readonly description: string
  readonly entries: ModelEntry[]
  readonly capabilities: Record<string, unknown>
  /** Whether its tokens count against the membership's quota. */
  readonly isMetered: boolean
  /** Ends with `response.completed` or `response.incomplete`, or throws a `ModelFailure`. */
  answer(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent>
}
