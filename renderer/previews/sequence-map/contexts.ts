import { createContext } from 'react'
import type { SelectionOperations, ViewerKind } from './selection/element-range.ts'
import { defaultSelection } from './selection/map-selection.ts'

export interface CentralIndex {
  /** The position at the top of the circular map. */
  circular: number
  /** The position that the linear map was last asked to scroll to. */
  linear: number
  /** Rises with every such request, so that asking for the same position scrolls again. */
  linearScrollToken: number
  setCentralIndex: (kind: ViewerKind, position: number) => void
}

export const CentralIndexContext = createContext<CentralIndex>({
  circular: 0,
  linear: 0,
  linearScrollToken: 0,
  setCentralIndex: () => {},
})
CentralIndexContext.displayName = 'CentralIndexContext'

export const SelectionContext = createContext(defaultSelection)
SelectionContext.displayName = 'SelectionContext'

export const SelectionOperationsContext = createContext<SelectionOperations>({
  inputRef: () => {},
  onUnmount: () => {},
  handleMouseEvent: () => {},
})

/** Where the sequence begins in a longer record. Only the linear map's position labels add it. */
export const SequenceWindowOffsetContext = createContext(0)
