import { type Range, unwrap } from '../map-element.ts'
import type { ElementRange, ElementType } from './element-range.ts'

/** `start` is where selecting began. The stretch runs forward from there to `end` when `clockwise`, else backward. */
export interface DirectedRange extends Range {
  clockwise: boolean
}

export interface MapSelection extends DirectedRange {
  length: number
  name?: string
  /** The selected element's id, or "ALL". */
  ref?: string
  type: ElementType | ''
}

export type ReportedSelection = Omit<MapSelection, 'ref'>

export const defaultSelection: MapSelection = { start: 0, end: 0, length: 0, clockwise: true, name: '', type: '' }

export function selectionLength({ start, end, clockwise }: DirectedRange, seqLength: number): number {
  return clockwise ? unwrap(end, start, seqLength) - start : unwrap(start, end, seqLength) - end
}

export function withLength(selection: Omit<MapSelection, 'length'>, seqLength: number): MapSelection {
  return { ...selection, length: selectionLength(selection, seqLength) }
}

export function selectionOfElement({ start, end, direction, name = '', ref, type }: ElementRange) {
  const range = direction === -1 ? { start: end, end: start, clockwise: false } : { start, end, clockwise: true }
  return { ...range, name, ref, type }
}

/** The selected bases in reading order: no range, one, or two across the origin. */
export function selectedRanges(selection: DirectedRange & { ref?: string }, seqLength: number): Range[] {
  if (selection.ref === 'ALL') return [{ start: 0, end: seqLength }]
  const start = selection.clockwise ? selection.start : selection.end
  const end = start + selectionLength(selection, seqLength)
  const parts = [
    { start, end: Math.min(end, seqLength) },
    { start: 0, end: end - seqLength },
  ]
  return parts.filter(part => part.start < part.end)
}

export function selectedText(selection: MapSelection, seq: string): string {
  return selectedRanges(selection, seq.length)
    .map(({ start, end }) => seq.slice(start, end))
    .join('')
}
