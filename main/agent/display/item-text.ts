import { fieldsOf } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

/** A runtime item as it is read here: no member is trusted to be what the protocol says. */
export type ItemFields = Record<string, unknown>

export const maxItemTextLength = 200_000
export const maxPathLength = 4096

/** Whatever isn't a text gives the empty one. */
export function clipItemText(value: unknown, length = maxItemTextLength): string {
  return typeof value === 'string' ? cutText(value, length) : ''
}

export function prettyJson(value: unknown): string {
  return JSON.stringify(value, null, 2) ?? ''
}

export function oneLine(text: string): string {
  return text.replace(/[\r\n\t]+/g, ' ')
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export function isNonBlank(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

/** The texts of those content parts that have this type. */
export function textsOfParts(parts: unknown, type: 'text' | 'inputText'): string[] {
  return listOf(parts)
    .map(fieldsOf)
    .filter(part => part.type === type)
    .map(part => clipItemText(part.text))
}

export function isPendingStatus(status: unknown): boolean {
  return status === 'inProgress' || status === 'running' || status === 'started'
}
