/*
 * Builds tool declarations and the JSON Schema pieces that describe their arguments.
 */
import type { DynamicFunction } from '../../../common/runtime/index.ts'

export const toolNamespace = 'vrd'

export function defineTool(
  name: string,
  description: string,
  properties: Record<string, object>,
  required: readonly string[] = [],
): DynamicFunction {
  // An argument that isn't declared doesn't fit the schema, so each new one has to be added to
  // `properties`.
  const inputSchema = { type: 'object', properties, required, additionalProperties: false }
  return { type: 'function', name, description, inputSchema }
}

/**
 * The minimum length rules out an empty text, but not one of blanks.
 */
export function text(maxLength: number, description?: string) {
  return { type: 'string', ...(description && { description }), minLength: 1, maxLength }
}

export function oneOf(...values: string[]) {
  return { type: 'string', enum: values }
}

export function integer(minimum: number, maximum: number) {
  return { type: 'integer', minimum, maximum }
}
