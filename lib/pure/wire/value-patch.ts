import { isRecord } from '../records.ts'

/** Turns one piece of plain data into another. */
export type ValuePatch =
  | { value: unknown }
  | { append: string }
  | { fields: [name: string, patch: ValuePatch][]; removed: string[] }
  | { entries: EntryPatch[] }

/** A run of the earlier list, or one entry that is new or made from an earlier one. */
type EntryPatch = { from: number; count: number } | { from: number; patch: ValuePatch }

/**
 * Returns nothing when the two are equal. The patch shares no object with either. A list's entries that have the field
 * `idField` are found again wherever they have moved.
 */
export function diffValue(before: unknown, after: unknown, idField = 'id'): ValuePatch | undefined {
  if (Object.is(before, after)) return undefined
  if (Array.isArray(before) && Array.isArray(after)) return diffList(before, after, idField)
  if (isRecord(before) && isRecord(after)) return diffRecord(before, after, idField)
  if (typeof before === 'string' && typeof after === 'string' && after.startsWith(before)) {
    return { append: after.slice(before.length) }
  }
  return { value: copyOf(after) }
}

/** Changes nothing in place, and what the patch leaves alone stays the same object. */
export function applyPatch(before: unknown, patch: ValuePatch | undefined): unknown {
  if (!patch) return before
  if ('append' in patch) return `${before}${patch.append}`
  if ('entries' in patch) {
    const list = before as unknown[]
    return patch.entries.flatMap(entry =>
      'count' in entry ? list.slice(entry.from, entry.from + entry.count) : [applyPatch(list[entry.from], entry.patch)],
    )
  }
  if (!('fields' in patch)) return patch.value
  const fields = new Map(Object.entries(before as object))
  for (const name of patch.removed) fields.delete(name)
  for (const [name, change] of patch.fields) fields.set(name, applyPatch(fields.get(name), change))
  return Object.fromEntries(fields)
}

function diffRecord(
  before: Record<string, unknown>,
  after: Record<string, unknown>,
  idField: string,
): ValuePatch | undefined {
  const fields: [string, ValuePatch][] = []
  for (const name of Object.keys(after)) {
    const patch = diffValue(Object.hasOwn(before, name) ? before[name] : undefined, after[name], idField)
    if (patch) fields.push([name, patch])
  }
  const removed = Object.keys(before).filter(name => !Object.hasOwn(after, name))
  return fields.length + removed.length > 0 ? { fields, removed } : undefined
}

function diffList(before: unknown[], after: unknown[], idField: string): ValuePatch | undefined {
  const idOf = (entry: unknown) => {
    const id = isRecord(entry) ? entry[idField] : undefined
    return typeof id === 'string' ? id : undefined
  }
  const places = new Map(before.map((entry, index) => [idOf(entry) ?? index, index]))
  const entries: EntryPatch[] = []
  let isEqual = before.length === after.length
  for (const [index, entry] of after.entries()) {
    const hasStayed = index < before.length && idOf(before[index]) === idOf(entry)
    const from = hasStayed ? index : (places.get(idOf(entry) ?? index) ?? -1)
    const patch = from < 0 ? { value: copyOf(entry) } : diffValue(before[from], entry, idField)
    const last = entries.at(-1)
    isEqual &&= !patch && from === index
    if (patch) entries.push({ from, patch })
    else if (last && 'count' in last && last.from + last.count === from) last.count++
    else entries.push({ from, count: 1 })
  }
  return isEqual ? undefined : { entries }
}

/** Unlike `structuredClone` it shares the texts, which keeps pictures from being held twice and compared at length. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf)
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, copyOf(field)]))
}
