/*
 * Decides where the labels outside the circle stand and which of them share one text. Each label
 * is placed on its own and joins the first group it collides with. Small groups are then fanned
 * out into separate labels if that doesn't hit a neighbour. The final text and the clamping to the
 * drawing come last, because both depend on how the labels ended up grouped.
 */
import { clamp } from '../../../../../lib/pure/clamp.ts'
import { labelCharWidth, type Point, type Size } from '../../layout/size.ts'
import type { Range } from '../../map-element.ts'
import type { Circle } from '../circle.ts'

/** An enzyme's `start` is its cut on the top strand. */
export interface OuterLabel extends Range {
  type: 'annotation' | 'enzyme'
  id: string
  name: string
}

/** One text outside the circle, which stands for one label or for several. */
export interface LabelGroup {
  labels: [OuterLabel, ...OuterLabel[]]
  name: string
  textCoor: Point
  lineCoor: Point
  /** Where the leader line of a fanned-out label leaves the common one. */
  forkCoor?: Point
  textAnchor: 'start' | 'end'
  /** Hovering lists its labels. */
  grouped: boolean
  /** The name would leave the drawing, so a count stands in its place. */
  overflow: boolean
}

export interface LabelArea {
  circle: Circle
  size: Size
  yDiff: number
}

/**
 * Labels on the same side need this much height between them, and fanned-out labels are this far
 * apart.
 */
const labelSpacing = 15
const mostFannedOut = 4

export function groupOverlappingLabels(labels: OuterLabel[], area: LabelArea): LabelGroup[] {
  const gathered: LabelGroup[] = []
  for (const label of labels) {
    const alone = placeLabel(label, area)
    const crowded = gathered.find(group => collide(group, alone))
    if (crowded) {
      // The group keeps the place of its first label, so later labels are compared with that place
      // only.
      crowded.labels.push(label)
      crowded.grouped = true
    } else gathered.push(alone)
  }

  const placed: LabelGroup[] = []
  for (const [index, group] of gathered.entries()) {
    // The previous neighbour is taken as already placed, perhaps fanned out, and the next one as
    // still gathered.
    const neighbours = [placed.at(-1), gathered[index + 1]]
    const fan = fanOut(group, area)
    const blocked = fan.some(moved => neighbours.some(neighbour => neighbour && collide(neighbour, moved)))
    placed.push(...(blocked ? [group] : fan))
  }
  return placed.map(group => withText(group, area.size))
}

function placeLabel(label: OuterLabel, area: LabelArea): LabelGroup {
  const { circle } = area
  const { type, start, end } = label
  // An annotation is labelled at its middle. In 100 bases, 90-20 wraps and gives (90 + 20 - 100) /
  // 2 = 5.
  const position = type === 'enzyme' ? start : (start + end - (end > start ? 0 : circle.seqLength)) / 2
  const textCoor = circle.findCoor(position, circle.radius + (circle.showsBases ? 49 : 28), true)
  const lineCoor = circle.findCoor(position, circle.radius + (circle.showsBases ? 42 : 0), true)
  return { ...labelAt(label, textCoor, area), lineCoor, textAnchor: textCoor.x <= circle.center.x ? 'end' : 'start' }
}

function labelAt(
  label: OuterLabel,
  textCoor: Point,
  { size, yDiff }: LabelArea,
): Omit<LabelGroup, 'lineCoor' | 'textAnchor'> {
  const { x, y } = textCoor
  const width = (label.name.length + 4) * labelCharWidth
  // The text's y lies inside a group that is shifted down by yDiff, so the shift is added before
  // comparing with the height.
  const overflow = y + yDiff < 0 || y + yDiff > size.height || x - width < 0 || x + width > size.width
  // A lone label that overflows also counts as grouped, so its name can still be read by hovering.
  return { labels: [label], name: label.name, textCoor, grouped: overflow, overflow }
}

function collide(a: LabelGroup, b: LabelGroup): boolean {
  // Only the height is compared, since labels on one side run in the same direction. Labels
  // exactly 15 apart don't collide.
  return a.textAnchor === b.textAnchor && Math.abs(a.textCoor.y - b.textCoor.y) < labelSpacing
}

/** A few labels become steps that lead away from the circle. Any other group stays as it is. */
function fanOut(group: LabelGroup, area: LabelArea): LabelGroup[] {
  const { labels, textCoor } = group
  if (group.overflow || labels.length < 2 || labels.length > mostFannedOut) return [group]
  const stepX = 3 * labelCharWidth * (group.textAnchor === 'start' ? 1 : -1)
  const stepY = labelSpacing * (textCoor.y <= area.circle.center.y ? -1 : 1)
  return labels.map((label, index) => {
    // The first label moves furthest up or down and the last furthest sideways. Three labels from
    // (300, 100) in the upper right go to (300, 55), (321.6, 70) and (343.2, 85).
    const moved = { x: textCoor.x + stepX * index, y: textCoor.y + stepY * (labels.length - index) }
    // labelAt has to come second: it replaces the shared labels and clears grouped, unless the
    // moved label overflows.
    return { ...group, ...labelAt(label, moved, area), forkCoor: textCoor }
  })
}

function withText(group: LabelGroup, { width, height }: Size): LabelGroup {
  const name = textOf(group)
  const margin = labelCharWidth * (name.length + 1)
  const x = clamp(group.textCoor.x, margin, width - margin)
  const y = clamp(group.textCoor.y, labelCharWidth, height - labelCharWidth - 12)
  return { ...group, name, textCoor: { x, y } }
}

function textOf({ labels, grouped, overflow }: LabelGroup): string {
  // Three labels read "+3" here, but the first name followed by ",+2" when there is room for it.
  if (overflow) return `+${labels.length}`
  return grouped ? `${labels[0].name},+${labels.length - 1}` : labels[0].name
}
