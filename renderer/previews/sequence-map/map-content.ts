import type { MapElement } from './map-element.ts'
import type { SeqType } from './sequence/alphabets.ts'
import type { CutSite } from './sequence/cut-sites.ts'
import type { SearchResult } from './sequence/search.ts'

/** The viewer's inputs, read and completed, as both maps receive them. */
export interface MapContent {
  name: string
  seq: string
  compSeq: string
  seqType: SeqType
  annotations: MapElement[]
  primers: MapElement[]
  translations: MapElement[]
  highlights: MapElement[]
  cutSites: CutSite[]
  search: SearchResult[]
  showComplement: boolean
  showIndex: boolean
}
