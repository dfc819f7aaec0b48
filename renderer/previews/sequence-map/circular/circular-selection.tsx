/*
 * Draws the current selection as a sector with a line at either edge, or as a single line when its
 * length is 0.
 */
import { use } from 'react'
import { SelectionContext } from '../contexts.ts'
import type { Circle } from './circle.ts'
import { selectionSector } from './circular-layout.ts'

export function CircularSelection({ circle, totalRows }: { circle: Circle; totalRows: number }) {
  const selection = use(SelectionContext)
  const sector = selectionSector(selection, circle, totalRows)
  // The line is built at position 0 and then rotated into place, as the sector is.
  const edge = (position: number) => (
    <path
      className="la-vz-selection-edge"
      d={circle.radialLine(0, sector.innerRadius, sector.outerRadius)}
      transform={circle.getRotation(position)}
    />
  )

  return (
    <g>
      {sector.length !== 0 && (
        <path className="la-vz-selection" d={circle.genArc(sector)} transform={circle.getRotation(selection.start)} />
      )}
      {edge(selection.start)}
      {sector.length !== 0 && edge(selection.end)}
    </g>
  )
}
