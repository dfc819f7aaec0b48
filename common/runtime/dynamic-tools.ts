import * as v from 'valibot'

const functionSchema = v.object({
  type: v.optional(v.literal('function'), 'function'),
  name: v.pipe(v.string(), v.nonEmpty()),
  description: v.optional(v.string(), ''),
  inputSchema: v.record(v.string(), v.unknown()),
  /** The model sees such a tool only after it has looked for it. */
  deferLoading: v.optional(v.boolean()),
})

const namespaceSchema = v.object({
  type: v.literal('namespace'),
  name: v.pipe(v.string(), v.nonEmpty()),
  description: v.optional(v.string(), ''),
  tools: v.array(functionSchema),
})

/** A tool that the client carries out, or a group of such tools. */
export const dynamicToolSchema = v.union([namespaceSchema, functionSchema])
export type DynamicTool = v.InferOutput<typeof dynamicToolSchema>
export type DynamicFunction = v.InferOutput<typeof functionSchema>

const contentItemSchema = v.variant('type', [
  v.looseObject({ type: v.literal('inputText'), text: v.string() }),
  v.looseObject({ type: v.literal('inputImage'), imageUrl: v.string() }),
])
export type ContentItem = { type: 'inputText'; text: string } | { type: 'inputImage'; imageUrl: string }

export const dynamicToolResultSchema = v.object({ success: v.boolean(), contentItems: v.array(contentItemSchema) })

export interface DynamicToolResult {
  success: boolean
  contentItems: ContentItem[]
}
