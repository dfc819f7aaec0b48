import * as v from 'valibot'

/** For a count, a size or a revision from outside. */
export const integerFrom = (least: number) => v.pipe(v.number(), v.safeInteger(), v.minValue(least))
