import { MiB } from '../../../lib/pure/sizes.ts'
import { jsonSize } from '../../../lib/pure/text/utf8-size.ts'

/**
 * The desktop refuses a draft of more than 1 MiB, so a record that only grows would stop being saved for good.
 * Returns `entries` without as many of the first ones as must go, beside the `rest` of the record.
 */
export function keepWithinDraftLimit<Value>(entries: Record<string, Value>, rest: unknown): Record<string, Value> {
  let excess = jsonSize(entries) + jsonSize(rest) - MiB
  if (excess <= 0) return entries
  const kept = { ...entries }
  for (const [key, value] of Object.entries(entries)) {
    if (excess <= 0) break
    excess -= jsonSize(key) + jsonSize(value)
    delete kept[key]
  }
  return kept
}

export function exceedsDraftLimit(record: unknown): boolean {
  return jsonSize(record) > MiB
}
