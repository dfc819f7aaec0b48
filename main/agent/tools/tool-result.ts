import type { ContentItem, DynamicToolResult } from '../../../common/runtime/index.ts'

/** In characters of JSON. */
export const maxResultLength = 60_000

export function toolResult(success: boolean, payload: unknown): DynamicToolResult {
  return { success, contentItems: [{ type: 'inputText', text: JSON.stringify(payload ?? null) }] }
}

/** The JSON text of a result's payload, which is always its first item. */
export function firstText(result: { contentItems?: ContentItem[] | null } | undefined): string | undefined {
  const first = result?.contentItems?.[0]
  return first?.type === 'inputText' ? first.text : undefined
}
