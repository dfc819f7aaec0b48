import { isPlainObject } from './selection.ts'

/**
 * The data of `next` in the objects of `previous`, wherever those hold the same. What comes over the bridge is new
 * in every part, so without this nothing could be told unchanged by its identity.
 */
export function keepUnchanged<Value>(previous: unknown, next: Value): Value {
  if (Object.is(previous, next)) return next
  if (Array.isArray(previous) && Array.isArray(next)) return keepItems(previous, next) as Value
  if (isPlainObject(previous) && isPlainObject(next)) return keepFields(previous, next) as Value
  return next
}

function keepItems(previous: unknown[], next: unknown[]): unknown[] {
  let byId: Map<unknown, unknown> | undefined
  const items = next.map((item, index) => {
    if (idOf(item) === idOf(previous[index])) return keepUnchanged(previous[index], item)
    // It has moved, as all do when others are put in front.
    byId ??= new Map(previous.map(known => [idOf(known), known]))
    return keepUnchanged(byId.get(idOf(item)), item)
  })
  const isSame = items.length === previous.length && items.every((item, index) => item === previous[index])
  return isSame ? previous : items
}

function keepFields(previous: Record<string, unknown>, next: Record<string, unknown>): Record<string, unknown> {
  const fields = Object.entries(next).map(([key, value]) => [key, keepUnchanged(previous[key], value)] as const)
  const isSame =
    fields.length === Object.keys(previous).length &&
    fields.every(([key, value]) => key in previous && previous[key] === value)
  return isSame ? previous : Object.fromEntries(fields)
}

/** A file is known by its path. */
function idOf(item: unknown): unknown {
  return isPlainObject(item) ? (item.id ?? item.path) : undefined
}
