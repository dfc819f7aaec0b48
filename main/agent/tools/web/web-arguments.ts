/*
 * Checks a web tool's arguments before they are sent and narrows them to a query with a count, or
 * an address.
 */
import { hasOnlyKeys, isIntegerBetween, isTextBetween } from '../../../../lib/pure/records.ts'
import { maxQueryLength, maxSources, maxUrlLength } from './definitions.ts'
import { webToolError } from './web-tool-error.ts'

export function validateWebToolArgs(tool: string, args: unknown): { query: string; count: number } | { url: string } {
  if (tool === 'vrd_web_search' && hasOnlyKeys(args, ['query', 'count'])) {
    const { query, count = maxSources } = args
    if (isQuery(query) && isIntegerBetween(count, 1, maxSources)) return { query, count }
  }
  if (tool === 'vrd_web_fetch' && hasOnlyKeys(args, ['url']) && isWebAddress(args.url)) return { url: args.url }
  // An unknown tool, an extra key and a value out of range all end here.
  throw webToolError('WEB_INPUT_INVALID')
}

function isQuery(query: unknown): query is string {
  if (typeof query !== 'string' || !query.trim()) return false
  // Spreading counts code points, where `length` would count an emoji twice.
  return [...query].length <= maxQueryLength && !/[\x00-\x1f]/.test(query)
}

function isWebAddress(address: unknown): address is string {
  // Tested on the raw text, because the URL parser drops tabs and line breaks and reads a
  // backslash as a slash in web addresses.
  if (!isTextBetween(address, 1, maxUrlLength) || /[\s\\\x00-\x1f\x7f]/.test(address)) return false
  const url = URL.canParse(address) && new URL(address)
  return url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password
}
