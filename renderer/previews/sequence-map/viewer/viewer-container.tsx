/*
 * Lays out the maps in the measured room and connects them to a shared selection and central
 * index. The container reports its element through state, its size is measured, and the sizes of
 * both maps follow from that. The selection handler and the event router wrap the maps and use the
 * same geometry, so pointer positions and drawing agree. Until there is a width and a height, the
 * wrappers render without any map inside.
 */
import { memo, useState } from 'react'
import { CircularMap, type CircularMapProps } from '../circular/circular-map.tsx'
import { CentralIndexContext, SelectionContext } from '../contexts.ts'
import { deepEqual } from '../layout/deep-equal.ts'
import { LinearMap, type LinearMapProps } from '../linear/linear-map.tsx'
import type { MapContent } from '../map-content.ts'
import { EventRouter, type KeyTest } from '../selection/event-router.tsx'
import { WithSelectionHandler } from '../selection/with-selection-handler.tsx'
import type { SequenceMapInputs, ViewerLayout } from './inputs.ts'
import { circularSizes, linearSizes } from './map-sizes.ts'
import { readZoom } from './read-inputs.ts'
import { useCentralIndex } from './use-central-index.ts'
import { useClientSize } from './use-client-size.ts'
import { useSelection } from './use-selection.ts'

interface ViewerContainerProps {
  content: MapContent
  inputs: SequenceMapInputs
}

/**
 * The order is the drawing order, and the number of maps divides the width.
 */
const mapsOfLayout: Record<ViewerLayout, ('circular' | 'linear')[]> = {
  linear: ['linear'],
  circular: ['circular'],
  both: ['circular', 'linear'],
  both_flip: ['linear', 'circular'],
}

/**
 * The key is compared exactly, so with Shift held, when the browser reports "C", the shortcut for
 * "c" doesn't match.
 */
function shortcut(key: string): KeyTest {
  return event => event.key === key && (event.metaKey || event.ctrlKey)
}

/** Measures the room, and holds what the maps share: the central index and the selection. */
export const ViewerContainer = memo(function ViewerContainer({ content, inputs }: ViewerContainerProps) {
  const { viewer = 'both', copyEvent = shortcut('c'), selectAllEvent = shortcut('a'), children } = inputs
  const maps = mapsOfLayout[viewer]
  // Both sets of props are computed whatever the layout, since the handlers below need the
  // circular centre and the linear line length even when one map is drawn.
  const { containerRef, hasRoom, circularProps, linearProps } = useMapProps(content, inputs, maps.length)
  const centralIndex = useCentralIndex()
  const [selection, setSelection] = useSelection(inputs, content.seq.length, centralIndex.setCentralIndex)

  // Keys let React move the maps when the layout flips from both to both_flip, instead of mounting
  // them again. A caller's `children` replaces this function altogether.
  const drawMaps = () =>
    maps.map(map =>
      map === 'linear' ? <LinearMap key={map} {...linearProps} /> : <CircularMap key={map} {...circularProps} />,
    )

  return (
    <div className="la-vz-viewer-container" ref={containerRef}>
      <CentralIndexContext value={centralIndex}>
        <SelectionContext value={selection}>
          <WithSelectionHandler
            seqLength={content.seq.length}
            bpsPerBlock={linearProps.bpsPerBlock}
            center={circularProps.center}
            yDiff={circularProps.yDiff}
            centralIndex={centralIndex.circular}
            setCentralIndex={centralIndex.setCentralIndex}
            setSelection={setSelection}
          >
            {operations => (
              <EventRouter
                seq={content.seq}
                bpsPerBlock={linearProps.bpsPerBlock}
                copyEvent={copyEvent}
                selectAllEvent={selectAllEvent}
                setSelection={setSelection}
              >
                {hasRoom && (children ? children({ circularProps, linearProps, ...operations }) : drawMaps())}
              </EventRouter>
            )}
          </WithSelectionHandler>
        </SelectionContext>
      </CentralIndexContext>
    </div>
  )
}, deepEqual)

/**
 * Each size has an order of sources: an element from `refs` comes first, then an equal share of
 * the container, where `testSize` overrides the measurement.
 */
function useMapProps(content: MapContent, inputs: SequenceMapInputs, mapCount: number) {
  const { refs, testSize, children, bpColors = {}, rotateOnScroll = true } = inputs
  // State setters serve as the refs, so attaching an element causes the render in which it can be
  // measured.
  const [container, containerRef] = useState<Element | null>(null)
  const [scroller, scrollerRef] = useState<Element | null>(null)

  const measured = useClientSize(container)
  const { width, height } = testSize ?? measured ?? { width: 0, height: 0 }
  // A container 1000 px wide gives each of two maps 500 and a single map all of it.
  const share = { width: width / mapCount, height }
  const circularArea = useClientSize(refs?.circular?.current) ?? share
  // The linear ref counts only when `children` does the layout; the circular one counts either
  // way.
  const linearArea = useClientSize(children && refs?.linear?.current) ?? share
  // Undefined until scrollerRef has received an element, and linearSizes then estimates the width.
  const scrollerWidth = useClientSize(scroller)?.width
  const zoom = readZoom(inputs.zoom)

  const circularProps: CircularMapProps = { ...content, ...circularSizes(circularArea), rotateOnScroll }
  const linearProps: LinearMapProps = {
    ...content,
    ...linearSizes(linearArea, scrollerWidth, zoom.linear, content.seqType),
    zoom: { linear: zoom.linear },
    bpColors,
    scrollerRef,
  }
  return { containerRef, hasRoom: width > 0 && height > 0, circularProps, linearProps }
}
