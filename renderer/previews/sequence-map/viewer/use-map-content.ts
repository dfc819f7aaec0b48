/*
 * Assembles everything the maps draw from the viewer's inputs. The held sequence comes first, and
 * the annotations, cut sites, search results and translations are all derived from it rather than
 * from the raw input. Callers may pass new but equal arrays on each render, so the inputs of
 * memoised work first go through a hook that keeps the old reference.
 */
import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { deepEqual } from '../layout/deep-equal.ts'
import type { MapContent } from '../map-content.ts'
import { findCutSites } from '../sequence/cut-sites.ts'
import { type SearchResult, searchSequence } from '../sequence/search.ts'
import type { SequenceMapInputs } from './inputs.ts'
import {
  type HeldSequence,
  isAnotherSequence,
  readAnnotations,
  readHighlights,
  readPrimers,
  readSequence,
  readTranslations,
} from './read-inputs.ts'

/** What both maps draw. Searching and cutting are done again only when the content of their inputs changes. */
export function useMapContent(inputs: SequenceMapInputs): MapContent {
  const held = useHeldSequence(inputs)
  const { seq, seqType, compSeq } = held

  const givenAnnotations = useKeptWhileEqual(inputs.annotations ?? [])
  // Keeping the result also keeps the random ids of annotations that came without one.
  const annotations = useMemo(() => readAnnotations(givenAnnotations, seq.length), [givenAnnotations, seq])

  const enzymes = useKeptWhileEqual(inputs.enzymes)
  const custom = useKeptWhileEqual(inputs.enzymesCustom)
  const cutSites = useMemo(() => findCutSites(seq, seqType, enzymes, custom), [seq, seqType, enzymes, custom])

  return {
    ...held,
    annotations,
    cutSites,
    search: useSearch(held, inputs),
    highlights: readHighlights([...(inputs.highlights ?? []), ...(inputs.highlightedRegions ?? [])], seq.length),
    primers: readPrimers(inputs.primers ?? []),
    translations: readTranslations(inputs.translations ?? [], held),
    showComplement: compSeq !== '' && (inputs.showComplement ?? true),
    showIndex: inputs.showIndex ?? true,
  }
}

function useHeldSequence(inputs: SequenceMapInputs): HeldSequence {
  const held = useRef<HeldSequence>(undefined)
  // Replaced during the render, not in an effect, so that everything derived below already sees
  // the new sequence.
  if (!held.current || isAnotherSequence(held.current, inputs)) held.current = readSequence(inputs)
  return held.current
}

function useSearch({ seq, seqType }: HeldSequence, { search, onSearch }: SequenceMapInputs): SearchResult[] {
  const { query = '', mismatch = 0 } = search ?? {}
  const found = useMemo(() => searchSequence(query, mismatch, seq, seqType), [query, mismatch, seq, seqType])
  const results = useKeptWhileEqual(found)

  // An effect event calls the latest onSearch, so a new callback alone doesn't report the results
  // again.
  const report = useEffectEvent((changed: SearchResult[]) => {
    if (seq) onSearch?.(changed)
  })
  // A different query that finds equal results keeps the old reference and isn't reported.
  useEffect(() => report(results), [results])
  return results
}

/**
 * Returns the earlier reference as long as the content is equal. An array changed in place goes
 * unnoticed, because it is compared with itself.
 */
function useKeptWhileEqual<T>(value: T): T {
  const kept = useRef(value)
  if (!deepEqual(kept.current, value)) kept.current = value
  return kept.current
}
