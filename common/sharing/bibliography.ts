/*
 * Validates a literature citation of unknown shape and returns it typed; one schema serves as both
 * the runtime check and the source of the type.
 */
import * as v from 'valibot'
import { KiB } from '../../lib/pure/sizes.ts'
import { jsonSize } from '../../lib/pure/text/utf8-size.ts'

const bibliographySchema = v.object({
  title: v.string(),
  authors: v.pipe(v.array(v.pipe(v.string(), v.maxLength(500))), v.maxLength(500)),
  year: v.nullable(v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(9999))),
  journal: v.string(),
  abstract: v.string(),
  doi: v.string(),
  pmid: v.string(),
  pmcid: v.string(),
  arxiv_id: v.string(),
})

export type SharedBibliography = v.InferOutput<typeof bibliographySchema>

/** Returns a copy with the citation's fields and no others. */
export function checkBibliography(value: unknown): SharedBibliography {
  const result = v.safeParse(bibliographySchema, value)
  // The size is taken from the value as received, so fields that the schema drops still count
  // toward the 128 KiB.
  if (!result.success || jsonSize(value) > 128 * KiB) throw new Error('文献题录格式不受支持')
  return result.output
}
