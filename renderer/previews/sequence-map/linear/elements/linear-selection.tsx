/*
 * Draws a block's share of the selection held in SelectionContext, as shading over the selected
 * stretches and as thin lines at its ends.
 */
import { use } from 'react'
import { SelectionContext } from '../../contexts.ts'
import { type Block, selectionOverhang } from '../blocks.ts'
import { edgePositions, shadedSpans } from './selection-marks.ts'

export function SelectionBlock({ block }: { block: Block }) {
  // The extra 1 in the width carries the shading under the closing edge, which is 1 wide and
  // starts where the last selected base ends.
  return shadedSpans(use(SelectionContext), block.frame).map(({ x, width }) => (
    <rect
      key={x}
      className="la-vz-selection"
      x={x}
      y={-selectionOverhang}
      width={width + 1}
      height={block.selectionHeight}
    />
  ))
}

export function SelectionEdges({ block }: { block: Block }) {
  return edgePositions(use(SelectionContext), block.frame).map(position => (
    <rect
      key={position}
      className="la-vz-selection-edge"
      x={block.frame.xOf(position)}
      y={-selectionOverhang}
      width={1}
      height={block.edgeHeight}
    />
  ))
}
