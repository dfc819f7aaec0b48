/*
 * Draws the fixed parts of the circular map: its title and length, the circle itself, the numbered
 * ticks and, for a short sequence, the letters of its strands. Letters and tick marks are placed
 * at the top and turned about the centre. Title, length and tick numbers aren't turned, so they
 * stay upright.
 */
import type { Size } from '../layout/size.ts'
import type { MapContent } from '../map-content.ts'
import { type Circle, lineHeight } from './circle.ts'
import { circularTicks, placeTitle, titleLineHeight } from './circular-layout.ts'

interface CircularIndexProps extends Pick<MapContent, 'name' | 'seq' | 'compSeq' | 'showComplement'> {
  circle: Circle
  totalRows: number
  size: Size
  yDiff: number
}

const tickLength = 7

export function CircularIndex({
  circle,
  name,
  seq,
  compSeq,
  showComplement,
  totalRows,
  size,
  yDiff,
}: CircularIndexProps) {
  const { center, radius, seqLength } = circle
  const title = placeTitle(name, circle, totalRows, size, yDiff)
  const lines = title.lines.map((text, index) => ({ text, y: title.y + index * titleLineHeight }))
  // SVG draws nothing for an arc that ends where it began, so the circle is made of two halves.
  // The one turned by 0.75 runs over the top, the one turned by 0.25 under the bottom.
  const halfCircle = circle.genArc({ innerRadius: radius, outerRadius: radius, length: seqLength / 2 })

  return (
    <g className="la-vz-circular-index">
      {lines.map(({ text, y }) => (
        <text key={y} className="la-vz-circular-title" x={center.x} y={y}>
          {text}
        </text>
      ))}
      <text className="la-vz-circular-length" x={center.x} y={title.lengthY}>{`${seqLength} bp`}</text>
      {circle.showsBases && (
        <g className="la-vz-circular-bps">
          {renderBasepairs(circle, seq, radius + 2 * lineHeight)}
          {showComplement && renderBasepairs(circle, compSeq, radius + lineHeight)}
        </g>
      )}
      {circularTicks(seqLength).map(value => (
        <Tick key={value} circle={circle} value={value} />
      ))}
      {[0.75, 0.25].map(turn => (
        <path key={turn} className="la-vz-index-line" d={halfCircle} transform={circle.getRotation(turn * seqLength)} />
      ))}
    </g>
  )
}

/** The number stays upright: turned with its tick, 990 would read as 066. */
function Tick({ circle, value }: { circle: Circle; value: number }) {
  // Base 10 takes up the stretch from 9 to 10, so its tick stands at 9.5.
  const middleOfBase = value - 0.5
  const innerEnd = circle.radius - tickLength
  return (
    <>
      <path
        className="la-vz-index-tick"
        d={circle.radialLine(0, circle.radius, innerEnd)}
        transform={circle.getRotation(middleOfBase)}
      />
      <text className="la-vz-index-tick-label" {...circle.findCoor(middleOfBase, innerEnd - lineHeight, true)}>
        {value}
      </text>
    </>
  )
}

function renderBasepairs(circle: Circle, strand: string, radius: number) {
  // Found without `turn`, since `getRotation` already takes off the central index. With both the
  // map's rotation would count twice. The complement is written one line further in than the
  // sequence.
  const top = circle.findCoor(0, radius)
  return Array.from(strand, (letter, position) => ({ letter, position })).map(({ letter, position }) => (
    <text key={position} {...top} transform={circle.getRotation(position)}>
      {letter}
    </text>
  ))
}
