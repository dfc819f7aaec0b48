/*
 * Pins down how citations are looked up, linked, warned about and described. The tables pair a
 * record with its expected result and run it through the exported functions, so the helpers behind
 * them are covered only indirectly.
 */
import { expect, test } from 'vitest'
import { MessageCatalogue } from '../../../i18n/message-catalogue.ts'
import { type Citation, citationMeta, citationWarnings, findCitation } from './citation-records.ts'
import { citationTarget } from './citation-targets.ts'

/**
 * The expected texts below are Chinese because of this locale.
 */
const translate = new MessageCatalogue(undefined).translator('agent', 'zh-CN')

/**
 * It meets every condition of a registered source. Cases spread it and change one field to show
 * that this field matters.
 */
const registration = {
  schema_version: 'virelo.source-registration/v1',
  status: 'registered',
  authority: 'capability_runtime',
  capability_id: 'pubmed',
  capability_version: '1',
  candidate_id: `source-candidate:${'a'.repeat(64)}`,
  result_resource_id: 'resource:conversation-file:7',
}

test('positions count only when no record has an id', () => {
  expect(findCitation([{}, { title: 'b' }], 2)).toEqual({ title: 'b' })
  expect(findCitation([{ id: '2' }, {}], 2)).toEqual({ id: '2' })
  expect(findCitation([{ id: 1 }, {}], 2)).toBeUndefined()
})

// The undefined rows matter as much as the links: a `kb` record without an asset doesn't fall back
// to its url, and the address with port 8443 gives no link.
test.each<[Citation, string | undefined]>([
  [{ type: 'kb', asset_id: 7, chunk_id: '7:page3', page_idx: 1, block_idx: 2 }, '/library#asset-7-page-3'],
  [{ type: 'kb', asset_id: 7, chunk_id: '7:12', page_idx: 1 }, '/library#asset-7-page-1-block-12'],
  [{ type: 'kb', asset_id: 7, block_idx: 0 }, '/library#asset-7-page-0-block-0'],
  [{ type: 'kb', url: 'https://example.org/' }, undefined],
  [{ url: 'https://example.org/a', canonical_url: 'https://example.org/b' }, 'https://example.org/b'],
  [{ url: 'https://example.org:8443/' }, undefined],
])('%j leads to %s', (record, href) => {
  expect(citationTarget(record)?.href).toBe(href)
})

// An empty list means that registration alone is enough when there is no presentation status.
// Changing the authority brings the unverified warning back.
test.each<[Citation, string[]]>([
  [{ presentation_status: 'verified', verification: { link_status: 'dead' } }, ['链接失效']],
  [
    { presentation_status: 'partially_supported', verification: { link_status: 'unknown' } },
    ['部分支持', '链接待核验'],
  ],
  [{ source_registration: registration }, []],
  [{ source_registration: { ...registration, authority: 'model' } }, ['未验证']],
])('warnings %#', (record, warnings) => {
  expect(citationWarnings(record, translate)).toEqual(warnings)
})

test('the bibliographic line leaves out what is empty or repeated', () => {
  // The trimmed journal equals the provider, the empty DOI vanishes, and page index 0 reads as
  // page 1.
  const record = { type: 'kb', journal: ' GEO ', provider: 'GEO', year: 2024, doi: '', file_name: 'a.pdf', page_idx: 0 }
  expect(citationMeta(record, translate)).toBe('GEO · 2024 · a.pdf · 第 1 页')
})
