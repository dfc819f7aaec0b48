/*
 * Draws search results and highlights as bands that reach 7 px to either side of the circle. Both
 * kinds share one shape, which is drawn from the top and turned to its start.
 */
import { type MapElement, unwrap } from '../map-element.ts'
import { useRegistration } from '../selection/use-registration.ts'
import type { Circle } from './circle.ts'
import { drawableLength, showsSearchResults } from './circular-layout.ts'

interface CircularFindProps {
  circle: Circle
  search: MapElement[]
  highlights: MapElement[]
}

export function CircularFind({ circle, search, highlights }: CircularFindProps) {
  // Too many results for the sequence's length are left out altogether, not cut down to the first
  // few. Highlights are drawn in any case.
  const results = showsSearchResults(search.length, circle.seqLength) ? search : []
  return (
    <g className="la-vz-circular-search">
      {[...results, ...highlights].map(element => (
        <CircularSearchArc key={element.id} circle={circle} element={element} />
      ))}
    </g>
  )
}

function CircularSearchArc({ circle, element }: { circle: Circle; element: MapElement }) {
  const { radius, seqLength } = circle
  const { start, direction, color } = element
  const end = unwrap(element.end, start, seqLength)
  // The same string is registered and set as the path's id, so the two must change together.
  const id = `circular-${start}-${end}-${direction}`
  useRegistration({ ref: id, type: 'FIND', viewer: 'CIRCULAR', start, end })

  const length = drawableLength(end - start, seqLength)
  return (
    <path
      id={id}
      className="la-vz-search"
      d={circle.genArc({ innerRadius: radius - 7, outerRadius: radius + 7, length })}
      transform={circle.getRotation(start)}
      style={{ fill: color }}
    />
  )
}
