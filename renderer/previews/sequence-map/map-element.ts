export type Direction = 1 | -1 | 0

/** Positions count from 0 and `end` is exclusive. An `end` below `start` runs across the origin. */
export interface Range {
  start: number
  end: number
}

/** Anything drawn along the sequence. With `start` equal to `end` it covers all of it. */
export interface MapElement extends Range {
  id: string
  name: string
  direction: Direction
  color?: string
}

const forwardWords = new Set<unknown>(['FWD', 'fwd', 'FORWARD', 'forward', 'FOR', 'for', 'TOP', 'top', '1', 1])
const reverseWords = new Set<unknown>(['REV', 'rev', 'REVERSE', 'reverse', 'BOTTOM', 'bottom', '-1', -1])

export function parseDirection(value: unknown): Direction {
  if (forwardWords.has(value)) return 1
  return reverseWords.has(value) ? -1 : 0
}

export function randomId(): string {
  return Array.from({ length: 10 }, () => Math.floor(Math.random() * 10)).join('')
}

/** A position counted on past the origin where it lies before `start`. */
export function unwrap(position: number, start: number, seqLength: number): number {
  return position < start ? position + seqLength : position
}
