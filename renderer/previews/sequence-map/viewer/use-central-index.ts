/*
 * Holds the position each map is centred on, and gives both maps one setter for it.
 */
import { useCallback, useMemo, useState } from 'react'
import type { CentralIndex } from '../contexts.ts'
import type { ViewerKind } from '../selection/element-range.ts'

export function useCentralIndex(): CentralIndex {
  const [circular, setCircular] = useState(0)
  // The token grows with every linear request, so asking for the same position twice still shows
  // up as a change.
  const [scroll, setScroll] = useState({ linear: 0, linearScrollToken: 0 })

  const setCentralIndex = useCallback((kind: ViewerKind, position: number) => {
    if (kind === 'CIRCULAR') setCircular(position)
    else if (kind === 'LINEAR') setScroll(last => ({ linear: position, linearScrollToken: last.linearScrollToken + 1 }))
    else throw new Error(`Unknown central index type: ${kind}`)
  }, [])

  return useMemo(() => ({ circular, ...scroll, setCentralIndex }), [circular, scroll, setCentralIndex])
}
