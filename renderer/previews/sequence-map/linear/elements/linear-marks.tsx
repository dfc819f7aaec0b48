/*
 * Draws the boxes around letters for search matches and highlights, each cut to the block by
 * partsOfRow. A match gets one box on one strand, a highlight gets a box on both. Every box
 * registers the full range of its element, even where the block shows only a piece of it.
 */
import { useId } from 'react'
import type { MapElement } from '../../map-element.ts'
import { useRegistration } from '../../selection/use-registration.ts'
import { partsOfRow } from '../block-frame.ts'
import { type Block, markLift } from '../blocks.ts'

interface MarksProps {
  block: Block
  lineHeight: number
  zoomed: boolean
}

interface MarkProps {
  element: MapElement
  x: number
  y: number
  width: number
  height: number
}

export function LinearSearchResults({ block, lineHeight, zoomed }: MarksProps) {
  return partsOfRow(block.search, block.frame).map(({ key, element, part: { x, width } }) => {
    // For a protein seqY and compY are equal, since its sequence line has no height, so the choice
    // makes no difference there.
    const y = (zoomed && element.direction === 1 ? block.seqY : block.compY) - markLift
    return <LinearSearchRect key={key} element={element} x={x} y={y} width={width} height={lineHeight} />
  })
}

export function LinearHighlights({ block, lineHeight }: MarksProps) {
  return partsOfRow(block.highlights, block.frame).map(({ key, element, part: { x, width } }) => (
    <g key={key}>
      <LinearHighlight element={element} x={x} y={block.seqY - markLift} width={width} height={lineHeight} />
      <LinearHighlight element={element} x={x} y={block.compY - markLift} width={width} height={lineHeight} />
    </g>
  ))
}

function LinearSearchRect({ element: { start, end }, ...box }: MarkProps) {
  // Each box of a match gets an id of its own, whereas the boxes of a highlight share the
  // element's id.
  const id = useId()
  useRegistration({ ref: id, type: 'FIND', viewer: 'LINEAR', start, end })
  return <rect id={id} className="la-vz-search" {...box} />
}

function LinearHighlight({ element: { id, start, end, color }, ...box }: MarkProps) {
  useRegistration({ ref: id, type: 'HIGHLIGHT', viewer: 'LINEAR', start, end })
  return <rect id={id} className="la-vz-highlight" {...box} style={{ fill: color }} />
}
