import { clamp } from '../../../../lib/pure/clamp.ts'
import type { SeqType } from '../sequence/alphabets.ts'
import type { BlockFrame } from './block-frame.ts'

const digitWidth = 7.7

export function tickSpacing(zoom: number, seqType: SeqType): number {
  if (zoom > 85) return 5
  const spacing = zoom > 40 ? 10 : zoom > 10 ? 20 : 50
  return seqType === 'aa' ? spacing / 2 : spacing
}

/** A tick stands under the middle of its base. Its label counts from 1, and from the window's place in the record. */
export function linearTicks(frame: BlockFrame, spacing: number, windowOffset: number, blockWidth: number) {
  const positions = Array.from({ length: frame.lastBase - frame.firstBase }, (_, index) => frame.firstBase + index + 1)
  return positions
    .filter(position => position === 1 || position % spacing === 0)
    .map(position => {
      const label = String(position + windowOffset)
      const x = frame.xOf(position - 1) + frame.charWidth / 2
      const half = (digitWidth * (label.length - 1)) / 2
      // The last tick of a line stands at its very end, where the scroller's padding would cut a long label off.
      const rightmost = Math.min(blockWidth - half, blockWidth + digitWidth - digitWidth * label.length)
      return { label, x, labelX: clamp(x - half - 3, 0, rightmost) }
    })
}
