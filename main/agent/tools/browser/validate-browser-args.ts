/*
 * Checks the arguments of a browser tool in stages, from general to specific. Required fields must
 * be present, then each given field must be documented and have a valid type and value, and then
 * the tool's own rule compares fields. The order matters because the rules rely on types already
 * checked.
 */
import { isRecord, isTextBetween, lookUp } from '../../../../lib/pure/records.ts'
import {
  type BrowserArguments,
  BrowserInputError,
  describeValueType,
  refuse,
  requireFilled,
  requirePresent,
} from './argument-checks.ts'
import { browserToolRules } from './browser-tool-rules.ts'
import { type BrowserToolName, browserToolSchemas, type PropertySchema } from './browser-tool-schemas.ts'

const maxTextLength = 20_000
const maxMagnitude = 100_000

/** Returns the same object, which for `browser_act` gains the defaults. Throws at the first rule that fails. */
export function validateBrowserToolArgs(tool: BrowserToolName, args: unknown): BrowserArguments {
  if (!isRecord(args)) {
    throw new BrowserInputError({
      reason: 'object_required',
      received_type: describeValueType(args),
      next_action: 'Send a JSON object with only the fields documented for this tool.',
    })
  }
  const { properties, required } = browserToolSchemas[tool]
  for (const field of required) requirePresent(args, field)
  for (const field of Object.keys(args)) validateField(args, field, properties)
  browserToolRules[tool](args)
  // Runs last, so a tool's own rule gets to report its more specific reason before an empty
  // required field is refused.
  requireFilled(args, ...required)
  return args
}

function validateField(args: BrowserArguments, field: string, properties: Record<string, PropertySchema>): void {
  // Inherited names such as constructor are not found here and are refused as unknown.
  const property = lookUp(properties, field)
  if (!property) {
    const advice = `Remove ${field} and use only documented fields.`
    refuse(args, field, 'unknown_field', { allowed: Object.keys(properties), next_action: advice })
  }
  validateType(args, field, property.type)
  const value = args[field]
  if (property.enum && !property.enum.includes(String(value)))
    refuse(args, field, 'unsupported_value', { allowed: property.enum })
  if (typeof value === 'string' && (value.length > maxTextLength || value.includes('\0'))) {
    // A text that is both too long and contains NUL is reported for the NUL.
    const reason = value.includes('\0') ? 'nul_not_allowed' : 'string_length_out_of_range'
    refuse(args, field, reason, { allowed: { max_length: maxTextLength } })
  }
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (typeof value === 'number' && !(Math.abs(value) <= maxMagnitude)) {
    refuse(args, field, 'number_out_of_range', { allowed: { finite: true, max_abs: maxMagnitude } })
  }
}

function validateType(args: BrowserArguments, field: string, type: string): void {
  const value = args[field]
  if (type === 'integer') {
    // 3.0 passes, since JavaScript does not distinguish it from 3, but 1.5 and '3' are refused.
    if (!Number.isInteger(value)) refuse(args, field, 'integer_required', { allowed: type })
  } else if (describeValueType(value) !== type) {
    refuse(args, field, 'type_mismatch', { allowed: type })
  }
  // The type already matched, so an array here is one the schema allows, and the limits below
  // apply to it.
  if (!Array.isArray(value)) return
  if (value.length < 1 || value.length > 4) {
    refuse(args, field, 'array_length_out_of_range', { allowed: { min_items: 1, max_items: 4 } })
  }
  if (!value.every(item => isTextBetween(item, 1, 4096) && !item.includes('\0'))) {
    const allowed = { item_type: 'string', max_length: 4096, non_empty: true, no_nul: true }
    refuse(args, field, 'array_item_invalid', { allowed })
  }
}
