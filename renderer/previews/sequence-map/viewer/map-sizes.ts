import type { Size } from '../layout/size.ts'
import type { SeqType } from '../sequence/alphabets.ts'

const scrollerPadding = 10
/** Assumed until the scroller exists and can be measured. */
const scrollBarWidth = 18

export function circularSizes(size: Size) {
  const { width, height } = size
  return { size, center: { x: width / 2, y: height / 2 }, radius: 0.34 * Math.min(width, height) || 1, yDiff: 0 }
}

/** `charWidth` times `bpsPerBlock` is exactly the width of `size`. */
export function linearSizes(area: Size, scrollerWidth: number | undefined, zoom: number, seqType: SeqType) {
  const seqFontSize = Math.min(Math.round(zoom * 0.1 + 9.5), 18)
  const width = Math.max(0, (scrollerWidth ?? Math.max(1, area.width - scrollBarWidth)) - 2 * scrollerPadding)
  const letterWidth = (seqFontSize / 1.4) * (seqType === 'aa' ? 3 : 1) * letterScale(zoom)
  const bpsPerBlock = roundedLineLength(Math.floor(width / letterWidth))
  return {
    size: { width, height: area.height },
    bpsPerBlock,
    charWidth: width / bpsPerBlock,
    seqFontSize,
    lineHeight: 1.4 * seqFontSize,
    elementHeight: 16,
  }
}

function letterScale(zoom: number): number {
  if (zoom <= 5) return 1 / 3
  if (zoom <= 10) return 1 / 2
  return zoom > 70 ? zoom / 70 : 1
}

/** Lines of whole tens put the ticks under each other. A short line can't spare the room. */
function roundedLineLength(fitting: number): number {
  return fitting >= 40 ? fitting - (fitting % 10) : Math.max(fitting, 1)
}
