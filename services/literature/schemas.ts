/*
 * Describes the literature requests as valibot schemas, from a paper search to annotations and
 * reading state. The objects are strict, so an unknown key is refused instead of dropped. Two
 * small helpers bound the lengths of texts and names, and ids and whole numbers use the shared
 * HTTP schemas.
 */
import * as v from 'valibot'
import { digitsIn, hexId, integerIn, queryFlag } from '../http/schemas.ts'

const text = (length: number) => v.pipe(v.string(), v.maxLength(length))
/**
 * The length is checked before the trim, so outer spaces count towards it. A name of spaces alone
 * is refused.
 */
const name = (length: number) => v.pipe(text(length), v.trim(), v.nonEmpty())

export const paperQuery = v.strictObject({
  keyword: v.optional(text(1000)),
  collection_id: v.optional(hexId),
  tag_id: v.optional(hexId),
  favorite_only: queryFlag,
  page: digitsIn(1),
})

export const paperFields = v.strictObject({
  title: name(1000),
  authors: v.array(name(500)),
  year: v.nullable(integerIn(0, 9999)),
  journal: text(500),
  abstract: v.string(),
  doi: text(500),
  pmid: text(500),
  pmcid: text(500),
  arxiv_id: text(500),
})

export const newLabel = v.strictObject({ name: name(128) })
export const organization = v.strictObject({ collection_ids: v.array(hexId), tag_ids: v.array(hexId) })
export const link = v.strictObject({ node_id: hexId })
export const note = v.strictObject({ content_text: v.string(), version: integerIn(0) })

/**
 * Either text may be empty, but not both: a quote of one space with an empty comment trims to
 * nothing and fails.
 */
export const annotation = v.pipe(
  v.strictObject({ file_id: hexId, page_idx: integerIn(0), quote_text: v.string(), comment_text: v.string() }),
  v.check(({ quote_text, comment_text }) => (quote_text + comment_text).trim() !== '', 'must hold some text'),
)

export const readingState = v.strictObject({
  reading_status: v.literal('reading'),
  page_idx: integerIn(0),
  zoom: v.pipe(v.number(), v.minValue(0.25), v.maxValue(4)),
})
