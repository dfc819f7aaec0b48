import { clamp } from '../../../../lib/pure/clamp.ts'
import type { BlockFrame } from './block-frame.ts'

export interface PlacedBlock {
  y: number
  height: number
  frame: Pick<BlockFrame, 'firstBase' | 'lastBase'>
}

/** The scroll offset in terms that outlast a new layout: a block's first base and the distance from that block's top. */
export interface ScrollPlace {
  base: number
  distance: number
}

/** Above the first block, inside the scroller. */
const padding = 10
/** Blocks are drawn this far before they scroll into view from below. */
const lookAhead = 35

export function totalHeight(blocks: PlacedBlock[]): number {
  const last = blocks.at(-1)
  return last ? last.y + last.height : 0
}

/** The indices to draw, `to` exclusive: the blocks in view, a tall one that begins far above too, and a few before. */
export function visibleBlocks(blocks: PlacedBlock[], scrollTop: number, mapHeight: number) {
  const top = clamp(scrollTop - padding + lookAhead, 0, totalHeight(blocks) - mapHeight)
  const margin = 2 * (blocks[0]?.height ?? 0)
  return {
    from: blocks.findIndex(({ y, height }) => y >= top - margin || y + height > scrollTop - padding),
    to: blocks.findLastIndex(({ y }) => y <= top + mapHeight) + 1,
  }
}

/** Returns nothing for a position that no block holds. */
export function scrollTopFor(blocks: PlacedBlock[], position: number): number | undefined {
  const target = blocks.find(({ frame }) => frame.firstBase <= position && position <= frame.lastBase)
  return target && target.y - (blocks[0]?.height ?? 0) / 2
}

export function placeAt(blocks: PlacedBlock[], scrollTop: number): ScrollPlace {
  const block = blocks.findLast(({ y }) => y <= scrollTop)
  return { base: block?.frame.firstBase ?? 0, distance: scrollTop - (block?.y ?? 0) }
}

export function scrollTopAt(blocks: PlacedBlock[], { base, distance }: ScrollPlace): number {
  return (blocks.findLast(({ frame }) => frame.firstBase <= base)?.y ?? 0) + distance
}

/** Pixels a step while a drag is in the top or the bottom tenth; `fraction` is the pointer's height in the scroller. */
export function autoScrollStep(fraction: number): number {
  return 150 * (clamp(fraction, 0, 1) - clamp(fraction, 0.1, 0.9))
}
