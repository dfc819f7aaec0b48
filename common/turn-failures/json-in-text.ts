/*
 * Cuts the first balanced pair of braces out of a text by counting depth, then parses just that
 * part.
 */
import { isRecord, parseJson } from '../../lib/pure/records.ts'

/** The first JSON object inside an error text, unwrapped when the service put it under `detail`. */
export function extractJsonObject(text: string): Record<string, unknown> | undefined {
  const found = parseJson(firstBalancedBraces(text))
  if (!isRecord(found)) return undefined
  return isRecord(found.detail) ? found.detail : found
}

/**
 * Braces count only outside strings, and a backslash inside one skips the next character, so an
 * escaped quote doesn't end it. In 'x {"a":"}"} y' the quoted brace is passed over and {"a":"}"}
 * is returned.
 */
function firstBalancedBraces(text: string): string {
  const start = text.indexOf('{')
  if (start < 0) return ''
  let depth = 0
  let inString = false
  for (let index = start; index < text.length; index++) {
    const character = text[index]
    if (character === '"') inString = !inString
    else if (inString && character === '\\') index++
    else if (!inString && character === '{') depth++
    else if (!inString && character === '}' && --depth === 0) return text.slice(start, index + 1)
  }
  return ''
}
