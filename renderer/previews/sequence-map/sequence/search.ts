/*
 * Searches a sequence for a query, on both strands for DNA and RNA, and returns the hits sorted by
 * start. Exact queries go through a pattern, and inexact ones through a letter-by-letter
 * comparison.
 */
import type { MapElement } from '../map-element.ts'
import { complementSeq, degenerateCodes, findMatchStarts, reversed, type SeqType } from './alphabets.ts'

/** Its positions are the top strand's, on whichever strand it was found. */
export interface SearchResult extends MapElement {
  direction: 1 | -1
}

const mostResults = 4000

/** White space around the query is dropped. Any other character that is no code matches only itself. */
export function searchSequence(text: string, mismatch: number, seq: string, seqType: SeqType): SearchResult[] {
  const query = text.trim()
  // At least two letters must be left to match: ACG with two mismatches allowed finds nothing.
  if (!query || !seq || query.length - mismatch < 2) return []

  const top = searchStrand(query, seq, mismatch, true, seqType)
  // Reversing the query instead of the strand keeps positions those of the top strand. GA in GATC
  // is AG in CTAG, found at 2.
  const bottom =
    seqType === 'dna' || seqType === 'rna'
      ? searchStrand(reversed(query), complementSeq(seq, seqType).compSeq, mismatch, false, seqType)
      : []
  // Too many hits give an empty list, not the first 4000.
  if (top.length + bottom.length > mostResults) {
    console.error(`Search too broad: >${mostResults} matches. Please narrow parameters.`)
    return []
  }
  // Sorting is stable, so at equal starts the top strand comes first.
  return [...top, ...bottom].sort((a, b) => a.start - b.start)
}

function searchStrand(query: string, strand: string, mismatch: number, forward: boolean, seqType: SeqType) {
  const starts =
    mismatch > 0 ? searchWithMismatches(query, strand, mismatch, seqType) : findMatchStarts(query, strand, seqType)
  return starts.map(
    (start): SearchResult => ({
      id: `${start}-${forward ? 'fwd' : 'rev'}`,
      name: '',
      start,
      end: start + query.length,
      direction: forward ? 1 : -1,
    }),
  )
}

/** Unlike exact matches, these may overlap. */
function searchWithMismatches(query: string, strand: string, allowed: number, seqType: SeqType): number[] {
  // Each query letter becomes the string of letters it accepts; a code in the sequence is not
  // among them and counts as a mismatch.
  const accepted = [...query.toLowerCase()].map(letter => degenerateCodes[seqType].get(letter) ?? letter)
  const letters = strand.toLowerCase()
  const starts: number[] = []
  for (let start = 0; start + accepted.length <= letters.length; start++) {
    let mismatches = 0
    // Stops comparing once the allowance is exceeded.
    for (let at = 0; at < accepted.length && mismatches <= allowed; at++) {
      if (!accepted[at]?.includes(letters.charAt(start + at))) mismatches++
    }
    if (mismatches <= allowed) starts.push(start)
  }
  return starts
}
