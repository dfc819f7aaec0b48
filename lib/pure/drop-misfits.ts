import * as v from 'valibot'

/**
 * Takes the entries that don't fit out of an answer's lists, so that one of them doesn't cost the others. The last
 * `least` entries of a list stay even so: a list in which nothing can be read isn't an empty one.
 */
export function dropMisfits(schema: v.GenericSchema, answer: unknown, least = 1): void {
  const misfits = new Map<readonly unknown[], Set<number>>()
  for (const { path } of v.safeParse(schema, answer).issues ?? []) {
    const places = path?.filter(step => step.type === 'array') ?? []
    // An entry whose own list can't spare any more is itself a misfit of the list around it.
    const place = places.findLast(({ input, key }) => {
      const found = misfits.get(input)
      return found?.has(key) || input.length - (found?.size ?? 0) > least
    })
    if (place) misfits.set(place.input, (misfits.get(place.input) ?? new Set()).add(place.key))
  }
  for (const [list, found] of misfits) {
    const fitting = list.filter((_, index) => !found.has(index))
    Object.assign(list, fitting, { length: fitting.length })
  }
}
