/*
 * Draws the annotations as arcs on rings inside the circle, one row to a ring from the outside in.
 * An arc is shaped as if it began at the top, and its group is then turned to the annotation's
 * start, so a name written along it turns too. Names outside `inlinedLabels` aren't written here.
 */
import { useId } from 'react'
import { emphasisOnHover } from '../layout/emphasis.ts'
import { elementBorderColor } from '../layout/palette.ts'
import type { MapElement } from '../map-element.ts'
import { useRegistration } from '../selection/use-registration.ts'
import { type Arc, type Circle, lineHeight } from './circle.ts'
import { annotationArcLength, drawableLength } from './circular-layout.ts'

interface CircularAnnotationsProps {
  circle: Circle
  rows: MapElement[][]
  inlinedLabels: ReadonlySet<string>
}

interface CircularAnnotationProps {
  circle: Circle
  annotation: MapElement
  /** 0 is the outermost. */
  ring: number
  named: boolean
}

export function CircularAnnotations({ circle, rows, inlinedLabels }: CircularAnnotationsProps) {
  return (
    <g className="la-vz-circular-annotations">
      {rows.flatMap((row, ring) =>
        row.map(annotation => (
          <CircularAnnotation
            key={annotation.id}
            circle={circle}
            annotation={annotation}
            ring={ring}
            named={inlinedLabels.has(annotation.id)}
          />
        )),
      )}
    </g>
  )
}

function CircularAnnotation({ circle, annotation, ring, named }: CircularAnnotationProps) {
  const { id, name, start, end, direction, color } = annotation
  // Also when its ring doesn't fit: its outer label can still be pressed.
  useRegistration({ ref: id, type: 'ANNOTATION', viewer: 'CIRCULAR', start, end, direction, name })

  // Rings are 17 px apart and 14 thick, which leaves 3 px between them. With a radius of 200 ring
  // 0 runs from 155 to 169, ring 9 begins at 2, and ring 10 would begin at -15 and is left out.
  const innerRadius = circle.radius - 45 - 17 * ring
  if (innerRadius < 0) return null
  const length = drawableLength(annotationArcLength(annotation, circle.seqLength), circle.seqLength)
  const arc = { innerRadius, outerRadius: innerRadius + lineHeight, length }

  return (
    <g id={`la-vz-${id}-annotation-circular`} transform={circle.getRotation(start)} {...emphasisOnHover(id)}>
      <path
        id={id}
        className={`${id} la-vz-annotation`}
        d={circle.genArc({ ...arc, arrow: direction })}
        fill={color}
        stroke={elementBorderColor(color)}
      />
      {named && <InlineName circle={circle} annotation={annotation} arc={arc} />}
    </g>
  )
}

/** The hidden path runs back and then forward along one circle. The name takes the half on which it reads upright. */
function InlineName({ circle, annotation, arc }: { circle: Circle; annotation: MapElement; arc: Arc }) {
  const { seqLength, centralIndex } = circle
  const { id, name, start } = annotation
  // Another viewer in the window may have an annotation of the same id.
  const pathId = `la-vz-${id}-circular${useId()}`
  // Where the arc's middle stands after the map's rotation, counted in bases from the top. Adding
  // `seqLength` keeps it from going negative: with 1000 bases, start 10, length 100 and central
  // index 300 it is 760 and not -240, so the name is in the upper half.
  const middle = (arc.length / 2 + start + seqLength - centralIndex) % seqLength
  const inLowerHalf = middle > seqLength / 4 && middle < (3 * seqLength) / 4
  // In the lower half the name runs counter-clockwise with its letters' tops toward the centre, so
  // its baseline is the outer edge. In the upper half they point outward from the inner edge. The
  // offsets 25% and 75% are the middles of the path's backward and forward halves.
  const radius = inLowerHalf ? arc.outerRadius : arc.innerRadius

  return (
    <>
      <path id={pathId} d={circle.genArc({ ...arc, innerRadius: radius, outerRadius: radius })} fill="none" />
      <text className="la-vz-annotation-label" dy={-0.4 * lineHeight}>
        <textPath id={id} href={`#${pathId}`} startOffset={inLowerHalf ? '25%' : '75%'}>
          {name}
        </textPath>
      </text>
    </>
  )
}
