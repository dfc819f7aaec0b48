import type { Range } from '../map-element.ts'

export interface Span {
  x: number
  width: number
}

/** What a block shows of an element, and on which sides the element goes on elsewhere. */
export interface ElementPart extends Span {
  overflowLeft: boolean
  overflowRight: boolean
}

/** The stretch of the sequence that one block shows. It turns positions into x coordinates. */
export class BlockFrame {
  constructor(
    readonly firstBase: number,
    /** Exclusive. */
    readonly lastBase: number,
    readonly charWidth: number,
    readonly seqLength: number,
  ) {}

  xOf(position: number): number {
    return Math.max(Math.trunc(position) - this.firstBase, 0) * this.charWidth
  }

  findXAndWidth(start: number, end: number): Span {
    const x = this.xOf(start)
    return { x, width: Math.max(this.xOf(Math.min(end, this.lastBase)) - x, 0) }
  }

  findXAndWidthElement(index: number, element: Range, row: readonly Range[]): ElementPart {
    const { firstBase, lastBase } = this
    const { start, end } = this.unwrapped(index, element, row)
    return { ...this.findXAndWidth(start, end), overflowLeft: start < firstBase, overflowRight: end > lastBase }
  }

  /**
   * For an element across the origin, the range of the part meant here, counted on past the origin: it starts below 0
   * or ends beyond the sequence. A row lists an element twice when the block holds both parts, its end first.
   */
  unwrapped(index: number, element: Range, row: readonly Range[]): Range {
    const { start, end } = element
    if (start < end) return element
    const first = row.indexOf(element)
    const listedTwice = first !== row.lastIndexOf(element)
    if (start === end && !listedTwice) return { start: -Infinity, end: Infinity }
    const afterOrigin = listedTwice ? index === first : start >= this.lastBase
    return afterOrigin ? { start: start - this.seqLength, end } : { start, end: end + this.seqLength }
  }
}

/** A row's entries, each with the part that the block shows and a key that tells an element's two parts apart. */
export function partsOfRow<T extends Range & { id: string }>(row: readonly T[], frame: BlockFrame) {
  return row.map((element, index) => ({
    key: `${element.id} ${index}`,
    element,
    part: frame.findXAndWidthElement(index, element, row),
  }))
}
