/*
 * Extracts the registered files from a completed tool call by parsing the JSON text of its answer.
 * The call must have succeeded with exactly one text part, and every entry must have an absolute
 * path that ends in its own name.
 */
import type { Deliverable } from '../../../common/conversation/index.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { maxDeliverables } from '../tools/deliverables/definition.ts'
import { textsOfParts } from './item-text.ts'

const windowsRoot = /^(?:[A-Za-z]:[\\/]|\\\\)/

/** The files that a successful `report_deliverables` call registered. One bad entry voids them all. */
export function parseDeliverables(item: unknown): Deliverable[] | undefined {
  const { type, tool, namespace, success, status, contentItems } = fieldsOf(item)
  if (type !== 'dynamicToolCall' || tool !== 'report_deliverables' || namespace) return undefined
  const [answer, another] = textsOfParts(contentItems, 'inputText')
  if (success !== true || status !== 'completed' || answer === undefined || another !== undefined) return undefined

  const { files } = fieldsOf(parseJson(answer))
  // The limit counts the entries before duplicates are dropped. An empty list passes and gives an
  // empty array, not undefined.
  if (!Array.isArray(files) || files.length > maxDeliverables || !files.every(isDeliverable)) return undefined
  return [...new Map(files.map(({ path, name }) => [path, { path, name }])).values()]
}

function isDeliverable(entry: unknown): entry is Deliverable {
  const { path, name } = fieldsOf(entry)
  if (typeof path !== 'string' || path.includes('\0') || !name) return false
  const isWindowsPath = windowsRoot.test(path)
  // Windows accepts both separators, so C:\p/..\a.csv has to be split at both for the '..' to be
  // found. Elsewhere a backslash is part of a name.
  const segments = path.split(isWindowsPath ? /[\\/]/ : '/')
  return (isWindowsPath || path.startsWith('/')) && segments.at(-1) === name && !segments.includes('..')
}
