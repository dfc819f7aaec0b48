import * as v from 'valibot'

/** For a field that counts as absent when its value doesn't fit, so that it doesn't cost the whole record. */
export const lenient = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined)
