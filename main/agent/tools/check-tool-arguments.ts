/*
 * Checks a model's arguments against the tool's own input schema, at the top level only, and
 * throws at the first mismatch. The order is fixed: a missing required field, then for each
 * argument an undeclared name, then a value that does not fit.
 */
import type { DynamicFunction } from '../../../common/runtime/index.ts'
import { fieldsOf, isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'

interface PropertySchema {
  type: 'string' | 'integer' | 'boolean' | 'array' | 'object'
  enum?: unknown[]
  maxLength?: number
  minimum?: number
  maximum?: number
  maxItems?: number
}

/** Throws a sentence for the model. What lies inside a list or an object is left to the caller. */
export function checkToolArguments({ inputSchema }: DynamicFunction, args: Record<string, unknown>): void {
  const schema = fieldsOf(inputSchema) as { properties: Record<string, PropertySchema>; required: string[] }
  const missing = schema.required.find(field => !Object.hasOwn(args, field))
  if (missing) throw new Error(`缺少参数：${missing}`)
  // A Map holds only declared entries. With a plain object lookup, an argument named `constructor`
  // would find an inherited member and pass as declared.
  const properties = new Map(Object.entries(schema.properties))
  for (const [field, value] of Object.entries(args)) {
    const property = properties.get(field)
    if (!property) throw new Error(`不允许的参数：${field}`)
    if (!fits(value, property)) throw new Error(`参数不合法：${field}`)
  }
}

function fits(value: unknown, schema: PropertySchema): boolean {
  // The defaults apply to schemas that leave a bound out: a text may then have 4096 characters,
  // and -1 fails as an integer because the minimum counts as 0.
  const { type, enum: choices, maxLength = 4096, minimum = 0, maximum, maxItems = Number.POSITIVE_INFINITY } = schema
  // An enum decides alone, by strict comparison: type and length are no longer looked at.
  if (choices) return choices.includes(value)
  if (type === 'integer') return isIntegerBetween(value, minimum, maximum)
  if (type === 'boolean') return typeof value === 'boolean'
  if (type === 'array') return Array.isArray(value) && value.length <= maxItems
  // The lower bound of 1 refuses an empty text even in an optional field, so such a field has to
  // be omitted instead.
  return type === 'object' || (isTextBetween(value, 1, maxLength) && !value.includes('\0'))
}
