/*
 * Looks up the sources an answer cites and words what is shown about them. Markers such as
 * [[cite:3]] give numbers, and one lookup resolves a number to a record, by id or by position. The
 * warnings join two independent findings: a status derived from the presentation status and the
 * registration, and the state of the link. Everything is computed from the arguments, so no call
 * depends on an earlier one.
 */
import { fieldsOf, matches } from '../../../../lib/pure/records.ts'
import type { Translate } from '../../../i18n/index.ts'

/** A source that an answer may cite. */
export interface Citation {
  /** The number by which the text cites it. */
  id?: number | string | null
  /** `kb` for a document of the literature library, anything else for a web source. */
  type?: string
  title?: string
  file_name?: string
  journal?: string
  year?: number | string
  doi?: string
  pmid?: string
  provider?: string
  provider_record_id?: string
  record_id?: string
  dataset_id?: string
  dataset_version?: string
  asset_id?: number
  chunk_id?: string
  /** From 0. */
  page_idx?: number
  block_idx?: number
  url?: string
  canonical_url?: string
  presentation_status?: string
  verification?: { link_status?: string }
  source_registration?: unknown
}

/** By its id, or by its position when no record has an id. */
export function findCitation(records: readonly Citation[], number: number): Citation | undefined {
  // Positions count from 1, so 0, a negative number, a fraction or NaN finds nothing.
  if (!Number.isInteger(number) || number < 1) return undefined
  // A single id turns positions off for the whole list. With one record of id 1 and another
  // without an id, number 2 finds nothing instead of the second record.
  const numbered = records.filter(({ id }) => id !== undefined && id !== null)
  return numbered.length > 0 ? numbered.find(({ id }) => Number(id) === number) : records[number - 1]
}

export function usedCitationIds(text: string, records: readonly Citation[]): number[] {
  // Conversion to numbers comes before the duplicates go, so [[cite:3]] and [[cite:03]] count as
  // one. The order is that of first mention.
  const cited = Array.from(text.matchAll(/\[\[cite:(\d{1,6})\]\]/g), ([, number]) => Number(number))
  return [...new Set(cited)].filter(number => findCitation(records, number))
}

function isRegisteredSource(registration: unknown): boolean {
  // All seven conditions have to hold. The candidate id needs exactly 64 lowercase hexadecimal
  // digits, and the file number may not start with a zero.
  const fields = fieldsOf(registration)
  return (
    fields.schema_version === 'virelo.source-registration/v1' &&
    fields.status === 'registered' &&
    fields.authority === 'capability_runtime' &&
    matches(fields.capability_id, /\S/) &&
    matches(fields.capability_version, /\S/) &&
    matches(fields.candidate_id, /^source-candidate:[\da-f]{64}$/) &&
    matches(fields.result_resource_id, /^resource:conversation-file:[1-9]\d*$/)
  )
}

function citationStatus({ presentation_status: status, source_registration }: Citation) {
  // These two statuses win over the registration. With any other value, or none, the registration
  // alone decides.
  if (status === 'verified' || status === 'partially_supported') return status
  return isRegisteredSource(source_registration) ? 'registered' : 'unverified'
}

export function citationWarnings(record: Citation, translate: Translate<'agent'>): string[] {
  const status = citationStatus(record)
  const link = record.verification?.link_status
  // The status comes before the link, and neither hides the other: a verified source with a dead
  // link still gets the link's warning.
  return [
    status === 'partially_supported' && translate('citations.status.partiallySupported'),
    status === 'unverified' && translate('citations.status.unverified'),
    link === 'restricted' && translate('citations.link.restricted'),
    link === 'dead' && translate('citations.link.dead'),
    link === 'unknown' && translate('citations.link.pending'),
  ].filter(warning => warning !== false)
}

/** The bibliographic line. */
export function citationMeta(record: Citation, translate: Translate<'agent'>): string {
  const { journal, year, doi, pmid, provider, dataset_id: dataset, file_name: file, page_idx: page } = record
  // The type check lets page 0 through, where a truthiness test would drop it. It is shown as page
  // 1.
  const pageText = typeof page === 'number' ? translate('citations.page', { page: page + 1 }) : undefined
  const parts = [
    journal,
    year,
    doi && `DOI ${doi}`,
    pmid && `PMID ${pmid}`,
    joinPresent([provider, record.provider_record_id || record.record_id], ' '),
    dataset && joinPresent([dataset, record.dataset_version], '@'),
    record.type === 'kb' && file ? joinPresent([file, pageText], ' · ') : undefined,
  ]
  // Trimming comes before the comparison, so " GEO " and "GEO" merge. Whole parts are compared:
  // "GEO" stays beside "GEO 123".
  return joinPresent([...new Set(parts.map(part => String(part ?? '').trim()))], ' · ')
}

function joinPresent(parts: (string | undefined)[], separator: string): string {
  return parts.filter(Boolean).join(separator)
}
