import { isAbsolute, relative } from 'node:path'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const limits = { items: 150, totalBytes: 1_100_000, textLength: 24_000, listLength: 100 }
const withheldFields = ['dataURL', 'encrypted_content']

/** The newest items, as far as a reader on another device can take them. Oldest first. */
export function trimItemsForHandoff(items: readonly DisplayItem[], folder: string): DisplayItem[] {
  const taken: DisplayItem[] = []
  let bytesLeft = limits.totalBytes
  for (const item of items.slice(-limits.items).flatMap(withoutRawReasoning).map(withoutAnswers).reverse()) {
    const copy = trimmed(item, folder) as DisplayItem
    bytesLeft -= Buffer.byteLength(JSON.stringify(copy))
    if (bytesLeft < 0) break
    taken.unshift(copy)
  }
  return taken
}

/** Whether none of them is left out for its size. */
export function fitsHandoff(items: readonly DisplayItem[], folder: string): boolean {
  return trimItemsForHandoff(items, folder).length === items.flatMap(withoutRawReasoning).length
}

function withoutRawReasoning(item: DisplayItem): DisplayItem[] {
  if (item.type !== 'reasoning') return [item]
  const { detail: _, reasoning, ...rest } = item
  const summary = reasoning?.summary ?? []
  return summary.length > 0 ? [{ ...rest, text: summary.join('\n'), reasoning: { content: [], summary } }] : []
}

/** A question's detail has the answers as the model got them, secret ones too. Readers draw it from its record. */
function withoutAnswers(item: DisplayItem): DisplayItem {
  return item.type === 'hitl' ? { ...item, detail: undefined } : item
}

function trimmed(value: unknown, folder: string, field?: string): unknown {
  if (typeof value === 'string') {
    const isOwnPath = field === 'path' && isAbsolute(value) && isInside(folder, value)
    return isOwnPath ? relative(folder, value) : cutText(value, limits.textLength)
  }
  if (Array.isArray(value)) return value.slice(0, limits.listLength).map(entry => trimmed(entry, folder))
  if (!isRecord(value)) return value
  const fields = Object.entries(value).filter(([name]) => !withheldFields.includes(name))
  return Object.fromEntries(fields.map(([name, entry]) => [name, trimmed(entry, folder, name)]))
}
