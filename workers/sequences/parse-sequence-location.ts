/*
 * Turns a GenBank location into zero-based ranges with an exclusive end and a strand. The parser
 * takes text from the front by recursive descent, and succeeds only if nothing is left over. When
 * it fails, the characters in the text choose the reason to show.
 */
import type { SequenceAnnotation, SequenceRange } from '../../common/files/index.ts'

const maxLocationLength = 8192
const maxDepth = 32

type Placement = Pick<SequenceAnnotation, 'ranges' | 'diagnostic'>

/** A location that isn't exact is never guessed: it gets no ranges, and the reason. */
export function parseSequenceLocation(location: string, length: number, circular: boolean): Placement {
  const text = location.replace(/\s/g, '')
  if (text.length > maxLocationLength) return { ranges: [], diagnostic: '位置表达式过长，仅保留原文。' }
  const ranges = new LocationParser(text, length, circular).parse()
  if (ranges) return { ranges }
  if (/[<>]/.test(text)) return { ranges: [], diagnostic: '模糊位置，仅显示原始位置，不绘制精确区间。' }
  if (text.includes(':')) return { ranges: [], diagnostic: '外部记录引用，未联网解析。' }
  return { ranges: [], diagnostic: '无法精确绘制此位置，保留原始表达式。' }
}

/** Each step returns whether the text was what it expects. */
class LocationParser {
  /**
   * May be partly filled when a later step fails; parse then returns undefined instead.
   */
  private readonly ranges: SequenceRange[] = []

  constructor(
    private rest: string,
    private readonly length: number,
    private readonly circular: boolean,
  ) {}

  parse(): SequenceRange[] | undefined {
    return this.item(1, 0) && this.rest === '' ? this.ranges : undefined
  }

  private item(strand: 1 | -1, depth: number): boolean {
    // Bounds the recursion, which the text's nesting drives.
    if (depth > maxDepth) return false
    // Turns the strand around for what is inside, so two nested complements cancel out.
    if (this.take(/^complement\(/)) return this.item(strand === 1 ? -1 : 1, depth + 1) && this.closes()
    if (!this.take(/^(?:join|order)\(/)) return this.span(strand)
    do {
      if (!this.item(strand, depth + 1)) return false
    } while (this.take(/^,/))
    return this.closes()
  }

  private span(strand: 1 | -1): boolean {
    // A single position is its own end: 5 becomes start 4, end 5.
    const [, first, last = first] = this.take(/^(\d+)(?:\.\.(\d+))?/) ?? []
    const start = Number(first) - 1
    const end = Number(last)
    // Without a match both numbers are NaN, and fail this test because it is written as a
    // negation.
    if (!(start >= 0 && start < this.length && end >= 1 && end <= this.length)) return false
    // With a length of 1000, 900..100 gives 899 to 1000, then 0 to 100; only a circular sequence
    // accepts that.
    if (start < end) this.ranges.push({ start, end, strand })
    else this.ranges.push({ start, end: this.length, strand }, { start: 0, end, strand })
    return start < end || this.circular
  }

  private closes(): boolean {
    return this.take(/^\)/) !== null
  }

  private take(pattern: RegExp): RegExpExecArray | null {
    const match = pattern.exec(this.rest)
    // Patterns are anchored at the front, so cutting the match's length removes just what was
    // read.
    if (match) this.rest = this.rest.slice(match[0].length)
    return match
  }
}
