/*
 * Draws the whole circular map as one SVG and turns it with the mouse wheel. The annotations and
 * cut sites are first arranged into rings and outer labels, and the parts then share that result
 * and one Circle, which holds the current rotation. The rotation lives in a context: the wheel
 * handler writes the new position there, and the map draws again when it comes back. Later parts
 * paint over earlier ones, so the selection lies at the bottom and the labels on top.
 */
import { memo, use, useMemo, type WheelEvent } from 'react'
import { CentralIndexContext } from '../contexts.ts'
import { deepEqual } from '../layout/deep-equal.ts'
import type { Point, Size } from '../layout/size.ts'
import type { MapContent } from '../map-content.ts'
import { useSequenceSurface } from '../selection/use-registration.ts'
import { Circle } from './circle.ts'
import { CircularAnnotations } from './circular-annotations.tsx'
import { CircularCutSites } from './circular-cut-sites.tsx'
import { CircularFind } from './circular-find.tsx'
import { CircularIndex } from './circular-index.tsx'
import { arrangeAnnotations, centralIndexAfterWheel } from './circular-layout.ts'
import { CircularSelection } from './circular-selection.tsx'
import { CircularLabels } from './labels/circular-labels.tsx'

export interface CircularMapProps extends MapContent {
  center: Point
  radius: number
  size: Size
  /** Shifts everything down. */
  yDiff: number
  rotateOnScroll: boolean
}

/**
 * Props are compared by content, so a parent that passes equal but newly built arrays doesn't
 * cause a redraw. Context changes still do.
 */
export const CircularMap = memo(function CircularMap(props: CircularMapProps) {
  const { name, seq, annotations, cutSites, center, radius, size, yDiff } = props
  const { circular: centralIndex, setCentralIndex } = use(CentralIndexContext)
  const surface = useSequenceSurface({ ref: `la-vz-${name}-viewer-circular`, viewer: 'CIRCULAR', start: 0, end: 0 })
  const circle = new Circle(center, radius, seq.length, centralIndex)
  // The arrangement doesn't depend on the rotation, so turning the map reuses it and only the
  // circle is new.
  const { annotationsInRows, inlinedLabels, outerLabels, totalRows } = useMemo(
    () => arrangeAnnotations(annotations, cutSites, radius, seq.length),
    [annotations, cutSites, radius, seq],
  )

  function handleScrollEvent({ deltaY }: WheelEvent) {
    if (props.rotateOnScroll) setCentralIndex('CIRCULAR', centralIndexAfterWheel(centralIndex, deltaY, seq.length))
  }

  // This return has to stay below the hooks, because React needs them called in the same order on
  // every render.
  if (size.height === 0) return null
  return (
    <svg
      {...surface}
      className="la-vz-viewer-circular"
      data-testid="la-vz-viewer-circular"
      role="img"
      aria-label="环形图谱"
      width={Math.max(size.width, 0)}
      height={size.height}
      onWheel={handleScrollEvent}
    >
      <g className="la-vz-circular-root" transform={`translate(0, ${yDiff})`}>
        <CircularSelection circle={circle} totalRows={totalRows} />
        <CircularCutSites circle={circle} cutSites={cutSites} />
        {props.showIndex && <CircularIndex {...props} circle={circle} totalRows={totalRows} />}
        <CircularFind circle={circle} search={props.search} highlights={props.highlights} />
        <CircularAnnotations circle={circle} rows={annotationsInRows} inlinedLabels={inlinedLabels} />
        <CircularLabels circle={circle} labels={outerLabels} size={size} yDiff={yDiff} />
      </g>
    </svg>
  )
}, deepEqual)
