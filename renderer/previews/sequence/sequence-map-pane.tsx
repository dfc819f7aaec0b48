/*
 * Fits the sequence map to the space it is given and passes selections between the map and the
 * store. SequenceMapArea writes its measured size to the store, then mounts SequenceMapPane once
 * there is a record and a width above zero. The pane's key joins record id, offset and shown view,
 * so a change of any of them starts a fresh pane that has yet to report itself drawn. The pane
 * polls its own DOM until the map has content, then hands over the selection and sets mapReady
 * through onReady.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { SequenceRecord } from '../../../common/files/index.ts'
import { useStore } from '../../base/index.ts'
import { type ReportedSelection, SequenceMapViewer, SequenceWindowOffsetContext } from '../sequence-map/index.ts'
import type { SequenceStore } from './sequence-store.ts'
import {
  effectiveView,
  type MapView,
  maxDrawnSegments,
  recordSelectionOf,
  type SequencePreviewSelection,
  segmentsOf,
  windowSelectionOf,
} from './sequence-window.ts'

const readyCheckMs = 80
/**
 * One shared array keeps the same identity from render to render, so the viewer doesn't see new
 * enzymes, primers or translations each time.
 */
const none: never[] = []

/** Measures the place that the map has. */
export function SequenceMapArea({ store }: { store: SequenceStore }) {
  const { record, view, mapSize, selection } = useStore(store)
  // The stored choice isn't changed here: 'both' in a box 719 wide is shown as 'linear', and comes
  // back once the box reaches 720.
  const shownView = effectiveView(view, record, mapSize.width)
  const area = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const width = Math.floor(entry?.contentRect.width ?? 0)
      const height = Math.floor(entry?.contentRect.height ?? 0)
      // A box without area, such as a hidden one, leaves the last size in the store, so the map
      // stays mounted.
      if (width > 0 && height > 0) store.change({ mapSize: { width, height } })
    })
    if (area.current) observer.observe(area.current)
    return () => observer.disconnect()
  }, [store])

  return (
    <div ref={area} className="vrd-seq-map-host">
      {record && mapSize.width > 0 && (
        <SequenceMapPane
          key={`${record.id}:${record.offset}:${shownView}`}
          record={record}
          view={shownView}
          {...mapSize}
          selection={selection}
          onSelection={chosen => store.select(chosen)}
          onReady={() => store.change({ mapReady: true })}
        />
      )}
    </div>
  )
}

interface SequenceMapPaneProps {
  record: SequenceRecord
  view: MapView
  width: number
  height: number
  selection?: SequencePreviewSelection
  onSelection(selection: SequencePreviewSelection): void
  onReady(): void
}

function SequenceMapPane({ record, view, width, height, selection, onSelection, onReady }: SequenceMapPaneProps) {
  const { id, name, kind, sequence, offset } = record
  const box = useRef<HTMLDivElement>(null)
  const [isDrawn, setDrawn] = useState(false)
  // Annotations with several ranges give several segments, and the limit counts segments. Those
  // past the first 500 are left out.
  const segments = useMemo(() => segmentsOf(record).slice(0, maxDrawnSegments), [record])
  const shownSelection = useMemo(() => selection && windowSelectionOf(selection, record), [selection, record])
  // SequenceMapArea passes a new onReady at each render. As an effect event it can be called from
  // the timer without restarting the poll.
  const tellReady = useEffectEvent(onReady)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them has the map drawn anew.
  useEffect(() => {
    const timer = setInterval(() => {
      // The box needs a width and at least one text or path element inside it before the map
      // counts as drawn. Until then the interval tries again.
      if (!box.current?.clientWidth || !box.current.querySelector('text, path')) return
      clearInterval(timer)
      setDrawn(true)
      tellReady()
    }, readyCheckMs)
    return () => clearInterval(timer)
  }, [record, width, height, view])

  function report({ start, end, clockwise, length }: ReportedSelection) {
    // A report of length 0 is dropped, so the selection in the store stays as it was.
    if (length === 0) return
    const raw = { start, end, clockwise }
    // The raw window positions travel with the record positions. windowSelectionOf gives them back
    // unchanged, so the map receives the very stretch that it reported.
    onSelection({ ...recordSelectionOf(raw, record), raw })
  }

  return (
    <div ref={box} className="vrd-seq-map" data-sequence-record={id}>
      <SequenceWindowOffsetContext value={offset}>
        <SequenceMapViewer
          name={name}
          seq={sequence}
          seqType={kind === 'dna' || kind === 'rna' ? kind : 'aa'}
          viewer={view}
          style={{ width, height }}
          annotations={segments}
          enzymes={none}
          primers={none}
          translations={none}
          showComplement={false}
          // The toolbar copies, from the whole record. The map's own keys would know only the window.
          copyEvent={null}
          selectAllEvent={null}
          // The map scrolls to a selection that arrives, and not to one that it is made with.
          selection={isDrawn ? shownSelection : undefined}
          onSelection={report}
        />
      </SequenceWindowOffsetContext>
    </div>
  )
}
