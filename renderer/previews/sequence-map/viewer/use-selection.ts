import { useEffect, useRef, useState } from 'react'
import type { CentralIndex } from '../contexts.ts'
import type { Range } from '../map-element.ts'
import { defaultSelection, type MapSelection, withLength } from '../selection/map-selection.ts'
import type { SequenceMapInputs } from './inputs.ts'

const isSameRange = (a: Range, b: Range | undefined) => a.start === b?.start && a.end === b.end

/** The selection to draw, the caller's or the viewer's own, and the function that takes what the user selects. */
export function useSelection(
  { selection: given, onSelection }: Pick<SequenceMapInputs, 'selection' | 'onSelection'>,
  seqLength: number,
  setCentralIndex: CentralIndex['setCentralIndex'],
): [MapSelection, (selection: MapSelection) => void] {
  const [own, setOwn] = useState(defaultSelection)
  const lastGiven = useRef(given)
  const lastReported = useRef<Range>(undefined)

  // Otherwise an old selection would come back when the caller clears theirs.
  if (given && own !== defaultSelection) setOwn(defaultSelection)

  useEffect(() => {
    const changed = given && !isSameRange(given, lastGiven.current)
    lastGiven.current = given
    if (!changed) return
    // Scrolling to what the user has just selected would pull the sequence away under a drag.
    const echoed = isSameRange(given, lastReported.current)
    lastReported.current = undefined
    if (!echoed && !given.type && given.start !== given.end) setCentralIndex('LINEAR', given.start)
  })

  function setSelection(selection: MapSelection) {
    const { ref: _, ...reported } = selection
    lastReported.current = reported
    if (!given) setOwn(selection)
    onSelection?.(reported)
  }

  if (!given) return [own, setSelection]
  return [withLength({ ...given, clockwise: given.clockwise !== false, type: '' }, seqLength), setSelection]
}
