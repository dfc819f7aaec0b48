/*
 * Builds SVG path strings for bars, amino acids and handles, and shortens names to the space they
 * have. Coordinates are relative to the part, with 0 0 at its top left. Annotation and primer
 * outlines differ only in the heads they hand to barOutline, which picks a torn, flat or pointed
 * end for each side.
 */
import type { Direction } from '../../map-element.ts'
import type { ElementPart } from '../block-frame.ts'

type Corner = [x: number, y: number]

const headLength = 8
const barbLength = 32
const barbHeight = 3
const nameCharWidth = 7.092
const handleCharWidth = 5.319

const line = (corners: Corner[]) => `M ${corners.map(corner => corner.join(' ')).join(' L ')}`
const polygon = (corners: Corner[]) => `${line(corners)} Z`

/** How a part ends on each side: torn where the element goes on elsewhere, with its head where it points. */
function sidesOf({ width, overflowLeft, overflowRight }: ElementPart, direction: Direction) {
  const side = (overflow: boolean, pointsThere: boolean) => {
    // Overflow is checked before direction, so a head is drawn only where the element really ends.
    // Parts of 8 or less are too narrow for teeth and end flat.
    if (overflow) return width > headLength ? 'torn' : 'flat'
    return pointsThere ? 'head' : 'flat'
  }
  return { left: side(overflowLeft, direction === -1), right: side(overflowRight, direction === 1) } as const
}

type Side = 'torn' | 'flat' | 'head'

/** Clockwise: down the right side, up the left one. */
function barOutline(
  part: ElementPart,
  direction: Direction,
  height: number,
  heads: Record<'left' | 'right', Corner[]>,
) {
  const { width } = part
  // Five points down a side, of which the odd ones are moved 4 inwards, make two teeth.
  const quarters = [0, 1, 2, 3, 4]
  const right: Record<Side, Corner[]> = {
    torn: quarters.map(quarter => [width - (quarter % 2) * 4, (quarter * height) / 4]),
    flat: [
      [width, 0],
      [width, height],
    ],
    head: heads.right,
  }
  // Listed from the bottom up, because the path arrives here from the lower right corner; the
  // other order would make the outline cross itself.
  const left: Record<Side, Corner[]> = {
    torn: quarters.toReversed().map(quarter => [(quarter % 2) * 4, (quarter * height) / 4]),
    flat: [
      [0, height],
      [0, 0],
    ],
    head: heads.left,
  }
  const sides = sidesOf(part, direction)
  return polygon([...right[sides.right], ...left[sides.left]])
}

export function annotationOutline(part: ElementPart, direction: Direction, height: number): string {
  const { width } = part
  // A part narrower than the head is all head, so no corner falls outside its width.
  const head = Math.min(headLength, width)
  return barOutline(part, direction, height, {
    right: [
      [width - head, 0],
      [width, height / 2],
      [width - head, height],
    ],
    left: [
      [head, height],
      [0, height / 2],
      [head, 0],
    ],
  })
}

/** The 3′ end is a barb on the side away from the strand. */
export function primerOutline(part: ElementPart, direction: Direction, height: number): string {
  const { width } = part
  // At width 100 the barb starts at 68, rises 3 above the bar and slopes down to the lower right
  // corner.
  const barb = Math.min(barbLength, width)
  return barOutline(part, direction, height, {
    right: [
      [width - barb, 0],
      [width - barb, -barbHeight],
      [width, height],
    ],
    left: [
      [barb, height],
      [barb, height + barbHeight],
      [0, 0],
    ],
  })
}

/** Two chevrons that tell the direction of a part whose head lies in another block. */
export function directionMarks(
  { width, overflowLeft, overflowRight }: ElementPart,
  direction: Direction,
  height: number,
): string {
  const headIsElsewhere = direction === 1 ? overflowRight : direction === -1 && overflowLeft
  if (width <= 15 || !headIsElsewhere) return ''
  // Measures from the end the element points to, so one chevron shape serves both directions.
  const x = (fromEnd: number) => (direction === 1 ? width - fromEnd : fromEnd)
  const chevron = (tip: number) =>
    line([
      [x(tip + 4), height / 4],
      [x(tip), height / 2],
      [x(tip + 4), (3 * height) / 4],
    ])
  return `${chevron(8)} ${chevron(12)}`
}

export function aminoAcidOutline(width: number, height: number, direction: Direction): string {
  // Both sides are shifted by the same amount: with direction 1 the right one bulges by 3 and the
  // left one is notched by 3, so neighbours interlock.
  const tip = 3 * direction
  return polygon([
    [0, 0],
    [width, 0],
    [width + tip, height / 2],
    [width, height],
    [0, height],
    [tip, height / 2],
  ])
}

/** A tab for the name, then a bar of half the height. */
export function handleOutline(shownName: string, width: number, height: number): string {
  // Five letters need 5 × 5.319 + 20, about 46.6, but the tab never gets wider than the handle.
  const tab = Math.min(shownName.length * handleCharWidth + 20, width)
  const upper: Corner[] = [
    [0, 2],
    [tab, 2],
    [tab, height / 4],
    [width, height / 4],
  ]
  // The lower half mirrors the upper one in reverse order. At height 16 the tab runs from 2 to 14
  // and the bar from 4 to 12.
  return polygon([...upper, ...upper.toReversed().map(([x, y]): Corner => [x, height - y])])
}

export function barName(name: string, width: number): string {
  return shortened(name, Math.floor((width - 40) / nameCharWidth))
}

export function handleName(name: string, width: number): string {
  // A name may fill a quarter of the handle: at width 100 that is room for four letters.
  return shortened(name, Math.floor(width / 4 / handleCharWidth))
}

function shortened(name: string, room: number): string {
  if (name.length <= room) return name
  // The ellipsis counts towards the room. With room for three or fewer, or a negative room on a
  // narrow bar, a name that doesn't fit is dropped.
  return room > 3 ? `${name.slice(0, room - 1)}…` : ''
}
