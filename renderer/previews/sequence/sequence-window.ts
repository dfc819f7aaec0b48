import { type SequenceRecord, sequenceWindowLength } from '../../../common/files/index.ts'

export type MapView = 'linear' | 'circular' | 'both'

interface Span {
  start: number
  end: number
}

/** In record positions. An end below the start runs through the origin. */
export interface SequencePreviewSelection extends Span {
  featureId?: string
  /** As the map reported it, in window positions. */
  raw?: Span & { clockwise?: boolean }
}

export const maxDrawnSegments = 500
const annotationColour = '#45a79d'
const narrowestSplitPx = 720

export function allowsMapViews(record: SequenceRecord | undefined): boolean {
  return !!record && record.length <= sequenceWindowLength && (record.kind === 'dna' || record.kind === 'rna')
}

export function effectiveView(chosen: MapView, record: SequenceRecord | undefined, width: number): MapView {
  return allowsMapViews(record) && (chosen !== 'both' || width >= narrowestSplitPx) ? chosen : 'linear'
}

/** The parts of the annotations that lie in the window, in window positions. */
export function segmentsOf({ annotations, offset, sequence }: SequenceRecord) {
  return annotations.flatMap(({ id, name, ranges }) =>
    ranges.flatMap((range, number) => {
      const start = Math.max(range.start - offset, 0)
      const end = Math.min(range.end - offset, sequence.length)
      const segment = { id: `${id}:${number}`, name, start, end, direction: range.strand, color: annotationColour }
      return start < end ? [segment] : []
    }),
  )
}

/** The map reports a backward drag from where it began, which is the stretch's end. */
export function recordSelectionOf(
  { start, end, clockwise }: Span & { clockwise: boolean },
  { offset, sequence }: Pick<SequenceRecord, 'offset' | 'sequence'>,
): Span {
  const [first, last] = clockwise ? [start, end] : [end, start]
  // On a circle the last place is also the first. A stretch that only touches the origin doesn't run through it.
  return { start: offset + (first % sequence.length), end: offset + (last || sequence.length) }
}

export function windowSelectionOf({ start, end, raw }: SequencePreviewSelection, record: SequenceRecord): Span {
  const { offset, length, sequence } = record
  const leavesWindow = end < start && length > sequence.length
  const windowEnd = leavesWindow ? sequence.length : Math.min(end - offset, sequence.length)
  return raw ?? { start: Math.max(start - offset, 0), end: windowEnd }
}
