import type { CSSProperties, ReactNode, RefObject } from 'react'
import type { CircularMapProps } from '../circular/circular-map.tsx'
import type { Size } from '../layout/size.ts'
import type { LinearMapProps } from '../linear/linear-map.tsx'
import type { Range } from '../map-element.ts'
import type { SelectionOperations } from '../selection/element-range.ts'
import type { KeyTest } from '../selection/event-router.tsx'
import type { ReportedSelection } from '../selection/map-selection.ts'
import type { SeqType } from '../sequence/alphabets.ts'
import type { RestrictionEnzyme } from '../sequence/enzyme-table.ts'
import type { SearchResult } from '../sequence/search.ts'

export type ViewerLayout = 'linear' | 'circular' | 'both' | 'both_flip'

export interface ElementInput extends Range {
  id?: string
  name?: string
  /** 1, -1 or 0; for an annotation also a word such as "forward" or "REV". */
  direction?: number | string
  color?: string
}

export interface SequenceMapInputs {
  seq?: string
  /** Guessed from the sequence when absent. */
  seqType?: SeqType
  compSeq?: string
  name?: string
  annotations?: readonly ElementInput[]
  primers?: readonly ElementInput[]
  translations?: readonly ElementInput[]
  /** Names of the built-in table in any case, or records. */
  enzymes?: readonly (string | RestrictionEnzyme)[]
  enzymesCustom?: Record<string, RestrictionEnzyme>
  highlights?: readonly ElementInput[]
  highlightedRegions?: readonly ElementInput[]
  search?: { query: string; mismatch?: number }
  onSearch?: (results: SearchResult[]) => void
  /** When given, the caller holds the selection: it is drawn, and what the user selects is only reported. */
  selection?: Range & { clockwise?: boolean; type?: string }
  onSelection?: (selection: ReportedSelection) => void
  viewer?: ViewerLayout
  /** From 0 to 100. */
  zoom?: { circular?: number; linear?: number }
  /** Colours of the linear map's letters, by letter or by position. */
  bpColors?: Record<string | number, string>
  copyEvent?: KeyTest
  selectAllEvent?: KeyTest
  showComplement?: boolean
  showIndex?: boolean
  rotateOnScroll?: boolean
  style?: CSSProperties
  /** Lays the maps out in place of `viewer`. */
  children?: (
    layout: { circularProps: CircularMapProps; linearProps: LinearMapProps } & SelectionOperations,
  ) => ReactNode
  /** Elements whose size the maps take in place of the measured one. */
  refs?: { circular?: RefObject<HTMLElement | null>; linear?: RefObject<HTMLElement | null> }
  testSize?: Size
  /** Has no effect: the viewer loads no fonts. */
  disableExternalFonts?: boolean
  /** Refused: the viewer neither reads files nor fetches records. */
  file?: unknown
  accession?: unknown
}
