import * as v from 'valibot'

interface Leniency {
  /** Otherwise a list in which nothing can be read is left to the check that follows, since it isn't an empty one. */
  mayEmptyLists?: boolean
  /** For records that are only shown: one that is sent back would delete at the service what it has lost here. */
  mayDropParts?: boolean
}

/** Takes the entries that don't fit out of an answer's lists, so that one of them doesn't cost the others. */
export function dropMisfits(
  schema: v.GenericSchema,
  answer: unknown,
  { mayEmptyLists = false, mayDropParts = false }: Leniency = {},
): void {
  const misfits = new Map<readonly unknown[], Set<number>>()
  for (const { path } of v.safeParse(schema, answer).issues ?? []) {
    const places = path?.filter(step => step.type === 'array') ?? []
    const place = places.at(mayDropParts ? -1 : 0)
    if (place) misfits.set(place.input, (misfits.get(place.input) ?? new Set()).add(place.key))
  }
  for (const [list, found] of misfits) {
    const fitting = list.filter((_, index) => !found.has(index))
    if (fitting.length > 0 || mayEmptyLists) Object.assign(list, fitting, { length: fitting.length })
  }
}
