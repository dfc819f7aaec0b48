/*
 * Finds where restriction enzymes cut a circular sequence. Each enzyme's site is searched on both
 * strands of the sequence written twice, and positions are then wrapped back into one turn.
 * Doubling finds sites across the origin but finds others twice; the last step merges those.
 */
import type { MapElement } from '../map-element.ts'
import { findMatchStarts, reverseComplement, type SeqType } from './alphabets.ts'
import { enzymeTable, type RestrictionEnzyme } from './enzyme-table.ts'

/** Its range is the recognition site. One that ends with the sequence has `end` 0. */
export interface CutSite extends MapElement {
  fcut: number
  rcut: number
  enzyme: RestrictionEnzyme
}

/** Every sequence counts as circular. A cut position holds one site on each strand: the last one found. */
export function findCutSites(
  seq: string,
  seqType: SeqType,
  enzymes: readonly (string | RestrictionEnzyme | undefined)[] = [],
  enzymesCustom: Record<string, RestrictionEnzyme | undefined> = {},
): CutSite[] {
  // Names are looked up in lower case; an unknown one gives undefined and is skipped below.
  const chosen = enzymes.map(entry => (typeof entry === 'string' ? enzymeTable.get(entry.toLowerCase()) : entry))
  const sites = [...chosen, ...Object.values(enzymesCustom)].flatMap(enzyme =>
    enzyme ? cutSitesOfEnzyme(enzyme, seq + seq, seqType, seq.length) : [],
  )
  // A later entry replaces an earlier one with the same cut and direction. In GAATTC the EcoRI
  // cuts at 1 and 7 both wrap to 1, and the second survives with 7 in its id.
  return [...new Map(sites.map(site => [`${site.fcut} ${site.direction}`, site])).values()]
}

function cutSitesOfEnzyme(enzyme: RestrictionEnzyme, doubled: string, seqType: SeqType, seqLength: number): CutSite[] {
  const { name, rseq, range } = enzyme
  if (seqType === 'aa' || !rseq) return []

  const scan = (site: string, direction: 1 | -1, fcut: number, rcut: number) =>
    findMatchStarts(site, doubled, seqType).map(start => ({ start, direction, fcut: start + fcut, rcut: start + rcut }))
  const opposite = reverseComplement(rseq, seqType)
  const top = scan(rseq, 1, enzyme.fcut, enzyme.rcut)
  // A palindrome would match itself again, so it is searched once. Otherwise offsets are mirrored:
  // cuts at 7 and 11 of an 11-letter site become 0 and 4.
  const bottom = opposite === rseq ? [] : scan(opposite, -1, rseq.length - enzyme.rcut, rseq.length - enzyme.fcut)

  // The id is made before wrapping, while the range is compared with wrapped positions.
  return [...top, ...bottom]
    .sort((a, b) => a.fcut - b.fcut)
    .filter(({ fcut, rcut }) => fcut !== 0 || rcut !== 0)
    .map(({ start, direction, fcut, rcut }) => ({
      id: [name, rseq, fcut, direction === 1 ? 'fwd' : 'rev'].join('-'),
      name,
      enzyme,
      direction,
      start: start % seqLength,
      end: (start + rseq.length) % seqLength,
      fcut: fcut % seqLength,
      rcut: rcut % seqLength,
    }))
    .filter(({ start, end }) => !range || (start >= range.start && end <= range.end))
}
