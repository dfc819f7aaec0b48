/*
 * Turns a citation into a link, either to the source's own web address or to an anchor in the
 * library. Both routes end in the same link check, and a record without a usable place gives
 * undefined.
 */
import { isSafeWebLink, type SafeLink } from '../../../../common/links/index.ts'
import type { Citation } from './citation-records.ts'

interface LibraryLocation {
  asset: number
  page: number
  block?: number
}

/** The source's web page, or its place in a document of the library. */
export function citationTarget(record: Citation): SafeLink | undefined {
  if (record.type !== 'kb') return isSafeWebLink(record.canonical_url || record.url)
  const location = kbCitationLocation(record)
  return location && isSafeWebLink(`/library${libraryAnchor(location)}`)
}

function kbCitationLocation({
  asset_id: asset = 0,
  chunk_id,
  page_idx,
  block_idx,
}: Citation): LibraryLocation | undefined {
  // A record without an asset id gets 0 by default and so ends here.
  if (!Number.isFinite(asset) || asset <= 0) return undefined
  const chunk = parseChunkId(chunk_id ?? '')
  // A page in the chunk id wins over the record's own page and drops the block: "7:page3" with
  // block_idx 2 leads to page 3 alone.
  if (chunk.page !== undefined) return { asset, page: chunk.page }
  return { asset, page: Number.isFinite(page_idx) ? Number(page_idx) : 0, block: chunk.block ?? asIndex(block_idx) }
}

/** `<asset>:page3` names a whole page, `<asset>:12` a block. */
function parseChunkId(text: string): { page?: number; block?: number } {
  const place = /:(.+)/.exec(text.trim())?.[1]
  if (!place) return {}
  const page = /^page-?(\d+)$/.exec(place)?.[1]
  // A place that is no number becomes NaN, which asIndex turns into undefined, so that block_idx
  // can step in.
  return page ? { page: Number(page) } : { block: asIndex(Number(place)) }
}

function asIndex(value: number | undefined): number | undefined {
  return Number.isFinite(value) && Number(value) >= 0 ? value : undefined
}

function libraryAnchor({ asset, page, block }: LibraryLocation): string {
  // The comparison with undefined keeps block 0 in the anchor.
  return `#asset-${asset}-page-${page}${block === undefined ? '' : `-block-${block}`}`
}
