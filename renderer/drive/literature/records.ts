/*
 * Describes literature records, labels, annotations and notes as valibot schemas, infers the types
 * from them, and adds small helpers that convert or word their fields. Parsing fills missing or
 * null texts, lists and flags with defaults, so code that uses the types needn't check for them.
 * Ids, names and a note's version have no default, and parsing fails without them.
 */
import * as v from 'valibot'

/** Collections and tags differ in nothing but their wording. */
export const labelKinds = ['collections', 'tags'] as const
export type LabelKind = (typeof labelKinds)[number]

/**
 * `satisfies` makes a kind without words a type error.
 */
export const labelWords = {
  collections: { group: '文献分类', section: '分类', create: '新建分类' },
  tags: { group: '标签', section: '标签', create: '新建标签' },
} satisfies Record<LabelKind, object>

const text = v.nullish(v.string(), '')
const listOf = <Item extends v.GenericSchema>(item: Item) => v.nullish(v.array(item), [])

const bibliographySchema = v.object({
  title: text,
  authors: listOf(v.string()),
  year: v.nullish(v.number(), null),
  journal: text,
  abstract: text,
  doi: text,
  pmid: text,
  pmcid: text,
  arxiv_id: text,
})

const fileSchema = v.object({ id: v.string(), name: v.string(), pdf: v.nullish(v.boolean(), false) })

export const labelSchema = v.object({ id: v.string(), name: v.string() })

/**
 * A missing reading state and one without a page both come out as page 0. The range isn't checked
 * here, so a negative index gets through.
 */
export const recordSchema = v.object({
  id: v.string(),
  ...bibliographySchema.entries,
  files: listOf(fileSchema),
  is_favorite: v.nullish(v.boolean(), false),
  collections: listOf(labelSchema),
  tags: listOf(labelSchema),
  reading_state: v.nullish(v.object({ page_idx: v.nullish(v.number(), 0) }), { page_idx: 0 }),
})

export const annotationSchema = v.object({
  id: v.string(),
  file_id: v.string(),
  page_idx: v.number(),
  quote_text: text,
  comment_text: text,
})

export const noteSchema = v.object({ content_text: text, version: v.number() })

/** The fields of a record that the user edits. */
export type Bibliography = v.InferOutput<typeof bibliographySchema>
export type LiteratureLabel = v.InferOutput<typeof labelSchema>
export type LiteratureFile = v.InferOutput<typeof fileSchema>
export type LiteratureRecord = v.InferOutput<typeof recordSchema>
export type LiteratureAnnotation = v.InferOutput<typeof annotationSchema>
export type LiteratureNote = v.InferOutput<typeof noteSchema>

/**
 * Parsing an empty object fills in each default, so this needs no change when a field with a
 * default is added.
 */
export const emptyLiteratureRecord: Bibliography = v.parse(bibliographySchema, {})

/**
 * `v.object` drops keys it doesn't list, so the id, files, labels and reading state fall away.
 */
export function bibliographyOf(record: LiteratureRecord): Bibliography {
  return v.parse(bibliographySchema, record)
}

/**
 * Splits at the ASCII and the full-width semicolon and drops empty pieces: 'A; B；' gives ['A',
 * 'B']. A comma stays part of a name.
 */
export function splitAuthors(authors: string): string[] {
  return authors
    .split(/[;；]/)
    .map(name => name.trim())
    .filter(Boolean)
}

export const titleOf = ({ title }: Bibliography) => title || '未命名文献'

/**
 * A missing part takes its dot with it, so a year without a journal stands alone.
 */
export const sourceOf = ({ year, journal }: Bibliography) => [year, journal].filter(Boolean).join(' · ')

/** Files from before the drive belong to their record. */
export const canUnlink = ({ id }: LiteratureFile) => !id.startsWith('legacy-')
