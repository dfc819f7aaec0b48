import { MiB } from '../../../lib/pure/sizes.ts'

const bytesOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length

/**
 * The desktop refuses a draft of more than 1 MiB, so a record that only grows would stop being saved for good.
 * Returns `entries` without as many of the first ones as must go, beside the `rest` of the record.
 */
export function keepWithinDraftLimit<Value>(entries: Record<string, Value>, rest: unknown): Record<string, Value> {
  let excess = bytesOf(entries) + bytesOf(rest) - MiB
  if (excess <= 0) return entries
  const kept = { ...entries }
  for (const [key, value] of Object.entries(entries)) {
    if (excess <= 0) break
    excess -= bytesOf(key) + bytesOf(value)
    delete kept[key]
  }
  return kept
}

export function exceedsDraftLimit(record: unknown): boolean {
  return bytesOf(record) > MiB
}
