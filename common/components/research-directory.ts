/*
 * Checks a directory of journals, databases and publishers against one schema and returns the
 * parsed result. Field rules come first, then a check across records compares the declared total
 * and looks for repeated ids and codes. Addresses are normalized on the way, so the result can
 * differ from the input.
 */
import * as v from 'valibot'
import { integerFrom } from '../../lib/pure/integer-from.ts'
import { normalizeAddress } from '../browser/index.ts'

/**
 * Tab, line feed and carriage return pass, other ASCII control characters don't. An empty text
 * passes here, but not in `filled`.
 */
const text = (longest: number) => v.pipe(v.string(), v.maxLength(longest), v.regex(/^[^\0-\x08\v\f\x0e-\x1f\x7f]*$/))
const filled = (longest: number) => v.pipe(text(longest), v.regex(/\S/))
const listOf = <Item extends v.GenericSchema>(item: Item, most: number) => v.pipe(v.array(item), v.maxLength(most))
/**
 * Numbers and strings never collide in a Set, so one is enough: two records with ids 1 and 2 and
 * codes `a` and `b` give 4, which is 2 × 2. A shared code gives 3 and fails.
 */
const areUnique = (records: { id: number; code: string }[]) =>
  new Set(records.flatMap(({ id, code }) => [id, code])).size === 2 * records.length

const date = v.nullable(
  v.pipe(
    text(50),
    v.check(date => !Number.isNaN(Date.parse(date))),
  ),
)
const placed = {
  id: integerFrom(1),
  code: v.pipe(text(128), v.regex(/^[a-z0-9]+(-[a-z0-9]+)*$/)),
  sort_order: integerFrom(-1_000_000),
}

/**
 * The length limit and the pattern apply to the address as received, before normalizeAddress sees
 * it.
 */
const entry = v.object({
  ...placed,
  official_name: filled(180),
  localized_name: text(180),
  description: text(600),
  url: v.pipe(
    text(2048),
    v.regex(/^https?:\/\/[^\0-\x20\x7f\\]+$/i),
    v.transform((url: string) => normalizeAddress(url)),
  ),
  resource_type: v.picklist(['database', 'journal', 'publisher']),
  content_type: v.picklist(['general', 'research', 'review']),
  topic_tags: listOf(text(64), 8),
  search_aliases: listOf(text(64), 12),
  last_verified_at: date,
})

const directory = v.pipe(
  v.object({
    schema_version: v.literal('journal_directory/v1'),
    catalog_version: filled(200),
    updated_at: date,
    total: v.pipe(integerFrom(0), v.maxValue(10_000)),
    categories: listOf(v.object({ ...placed, name: filled(180), entries: listOf(entry, 5000) }), 200),
  }),
  v.check(({ categories, total }) => {
    // Entries are compared across all categories, so one listed under two of them is refused. A
    // category and an entry may share an id.
    const entries = categories.flatMap(category => category.entries)
    return entries.length === total && areUnique(categories) && areUnique(entries)
  }),
)

export type ResearchDirectory = v.InferOutput<typeof directory>

export interface DirectoryRequest {
  kind: 'read' | 'refresh'
  locale: 'zh-CN' | 'en-US'
  /** The account's. */
  revision: number
}

export interface DirectoryAnswer {
  data: ResearchDirectory
  fetchedAt: number
}

/** One broken rule refuses the whole. Unknown fields are dropped. */
export function validateResearchDirectory(value: unknown): ResearchDirectory {
  try {
    return v.parse(directory, value, { abortEarly: true })
  } catch (cause) {
    throw new Error('Invalid research directory', { cause })
  }
}
