/*
 * Draws annotations and primers as bars that point in their direction. Both exported components go
 * through ArrowRows, which moves each row to its y and asks partsOfRow what the block shows of
 * each entry; Arrow then draws that part. What differs between the two kinds comes from the
 * `kinds` table.
 */
import { emphasisOnHover } from '../../layout/emphasis.ts'
import { elementBorderColor } from '../../layout/palette.ts'
import type { MapElement } from '../../map-element.ts'
import { useRegistration } from '../../selection/use-registration.ts'
import { type BlockFrame, type ElementPart, partsOfRow } from '../block-frame.ts'
import type { Row } from '../blocks.ts'
import { annotationOutline, barName, directionMarks, primerOutline } from './outlines.ts'

/**
 * heightShare is the part of elementHeight that the bar fills; the rest separates it from its
 * neighbours.
 */
const kinds = {
  annotation: { type: 'ANNOTATION', heightShare: 0.8, outline: annotationOutline },
  primer: { type: 'PRIMER', heightShare: 0.7, outline: primerOutline },
} as const

type Kind = keyof typeof kinds

interface ArrowRowsProps {
  rows: Row<MapElement>[]
  frame: BlockFrame
  elementHeight: number
}

interface ArrowProps {
  kind: Kind
  element: MapElement
  part: ElementPart
  elementHeight: number
}

export function LinearAnnotationRows(props: ArrowRowsProps) {
  return <ArrowRows kind="annotation" {...props} />
}

export function LinearPrimerRows(props: ArrowRowsProps) {
  return <ArrowRows kind="primer" {...props} />
}

function ArrowRows({ kind, rows, frame, elementHeight }: ArrowRowsProps & { kind: Kind }) {
  // An element whose two ends both lie in this block is listed twice and becomes two arrows, which
  // the key from partsOfRow tells apart.
  return rows.map(({ y, elements }) => (
    <g key={y} className={`la-vz-linear-${kind}-row`} transform={`translate(0, ${y})`}>
      {partsOfRow(elements, frame).map(({ key, element, part }) => (
        <Arrow key={key} kind={kind} element={element} part={part} elementHeight={elementHeight} />
      ))}
    </g>
  ))
}

function Arrow({ kind, element, part, elementHeight }: ArrowProps) {
  const { type, heightShare, outline } = kinds[kind]
  const { id, name, start, end, direction, color } = element
  // Takes the range of the whole element, not of the part, so pieces in several blocks register
  // the same id with the same range.
  useRegistration({ ref: id, type, viewer: 'LINEAR', start, end, name })

  // With an elementHeight of 16, an annotation is 12.8 high and sits 1.28 below the row's top.
  const height = heightShare * elementHeight
  return (
    <g transform={`translate(${part.x}, ${0.1 * height})`} {...emphasisOnHover(id)}>
      <title>{name}</title>
      <path
        id={id}
        className={`${id} la-vz-${kind}`}
        d={`${outline(part, direction, height)} ${directionMarks(part, direction, height)}`}
        fill={color}
        fillRule="evenodd"
        stroke={elementBorderColor(color)}
      />
      <text id={id} className={`la-vz-${kind}-label`} x={part.width / 2} y={height / 2 + 1}>
        {barName(name, part.width)}
      </text>
    </g>
  )
}
