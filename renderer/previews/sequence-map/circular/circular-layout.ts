/*
 * Works out the circular map's geometry as plain numbers and lists, without drawing anything or
 * keeping state. The row count that arrangeAnnotations returns has to be known first, because
 * placeTitle and selectionSector subtract that many rows from the radius to find the space inside
 * the rings. Lengths along the sequence are in bases, while radii and text widths are in the
 * drawing's units.
 */
import { cutIntoPieces, labelCharWidth, type Size } from '../layout/size.ts'
import { stackElements } from '../layout/stack-elements.ts'
import { type MapElement, type Range, unwrap } from '../map-element.ts'
import { type DirectedRange, selectionLength } from '../selection/map-selection.ts'
import type { CutSite } from '../sequence/cut-sites.ts'
import { type Circle, lineHeight, mostWrittenBases } from './circle.ts'
import type { OuterLabel } from './labels/label-groups.ts'

/** An arc can't end where it begins, so a whole turn is this many bases short. */
const ringGap = 0.1
export const titleLineHeight = 25

/**
 * A difference of 0 is replaced by the sequence length, so an annotation that ends where it starts
 * takes the whole circle.
 */
export function annotationArcLength({ start, end }: Range, seqLength: number): number {
  return unwrap(end, start, seqLength) - start || seqLength
}

export function drawableLength(length: number, seqLength: number): number {
  return Math.abs(length) === seqLength ? length - Math.sign(length) * ringGap : length
}

/** Stacks the annotations into rings, and decides whose name is written along the arc and whose outside. */
export function arrangeAnnotations(annotations: MapElement[], cutSites: CutSite[], radius: number, seqLength: number) {
  const annotationsInRows = stackElements(annotations, seqLength)
  const inlinedLabels = new Set<string>()
  const outerLabels: OuterLabel[] = []

  for (const [ring, row] of annotationsInRows.entries()) {
    const circumference = 2 * Math.PI * (radius - 42 - lineHeight * ring)
    for (const { id, name, start, end } of row) {
      // The arc's share of its ring's circumference. A name of 8 characters needs more than (8 +
      // 2) * 7.2 = 72. Inner rings are shorter, so the same arc has less room there.
      const room = (circumference * annotationArcLength({ start, end }, seqLength)) / seqLength
      if ((name.length + 2) * labelCharWidth < room) inlinedLabels.add(id)
      else outerLabels.push({ type: 'annotation', id, name, start, end })
    }
  }
  for (const { id, name, fcut, end } of cutSites) outerLabels.push({ type: 'enzyme', id, name, start: fcut, end })
  // Labels are later grouped in this order, and neighbours are taken from it. A wrapping range
  // counts by its smaller end: 90-10 sorts at 10.
  outerLabels.sort((a, b) => Math.min(a.start, a.end) - Math.min(b.start, b.end))

  return { annotationsInRows, inlinedLabels, outerLabels, totalRows: 4 + annotationsInRows.length }
}

/** The 1-based numbers of about six bases. */
export function circularTicks(seqLength: number): number[] {
  // With 5000 bases, 833 is rounded to 830, which gives 1, 830, 1660, 2490, 3320 and 4150. Short
  // sequences get steps of 10.
  const sixth = Number(Math.floor(seqLength / 6).toPrecision(2))
  const increment = Math.ceil(Math.max(sixth, 10) / 10) * 10
  // Half a step is held back so that the last number stays clear of base 1, where the circle
  // closes.
  const count = Math.floor((seqLength - increment / 2) / increment)
  return [1, ...Array.from({ length: count }, (_, index) => (index + 1) * increment)]
}

/** The name stands in the middle, or below the circle when the rings leave it no room. */
export function placeTitle(name: string, circle: Circle, totalRows: number, size: Size, yDiff: number) {
  const lines = cutIntoPieces(name, 30)
  const freeRadius = circle.radius - lineHeight * totalRows
  const fits = !lines[0] || (lines[0].length / 2) * 12 <= freeRadius
  const y = fits
    ? circle.center.y - ((lines.length - 1) / 2) * titleLineHeight
    : size.height - (lineHeight + 20 * lines.length) - yDiff
  return { lines, y, lengthY: y + (lines.length - 1) * titleLineHeight + lineHeight }
}

export function selectionSector(selection: DirectedRange & { ref?: string }, circle: Circle, totalRows: number) {
  const { radius, seqLength } = circle
  const all = selection.ref === 'ALL' && selection.start === selection.end
  const signedLength = all ? seqLength : selectionLength(selection, seqLength) * (selection.clockwise ? 1 : -1)
  const innerRadius = radius - lineHeight * (totalRows - 1)
  // Many rings can push the inner radius below 0. The sector then starts at the centre.
  const radii =
    innerRadius < 0
      ? { innerRadius: 0, outerRadius: radius }
      : { innerRadius, outerRadius: radius + (circle.showsBases ? 45 : lineHeight) }
  return { ...radii, length: drawableLength(signedLength, seqLength) }
}

/** Too many results would only paint the whole circle yellow. */
export function showsSearchResults(count: number, seqLength: number): boolean {
  return seqLength <= mostWrittenBases || count * 50 <= seqLength
}

export function centralIndexAfterWheel(centralIndex: number, deltaY: number, seqLength: number): number {
  // For 3000 bases, a deltaY of 100 gives 60 bases. A deltaY of 1 gives 0.6, which is floored to 0
  // and replaced by 1, so the map still turns.
  const step = Math.floor((seqLength * deltaY) / 5000) || (deltaY > 0 ? 1 : -1)
  // A remainder can be negative, hence the added length: going back 60 from base 10 of 3000 gives
  // 2950.
  return (((centralIndex + step) % seqLength) + seqLength) % seqLength
}
