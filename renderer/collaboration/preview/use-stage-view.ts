/*
 * Keeps the zoom and pan of a picture and turns them into a CSS transform. Dragging and both ways
 * of zooming end in `show`, which measures `stage` and `image`, so both refs must be attached for
 * the pan to have any room.
 */
import { useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { useClampedDrag } from './use-clamped-drag.ts'

export const largestZoom = 8

const fitted = { zoom: 1, x: 0, y: 0 }

/** Zoom and pan of a picture on its stage. Another `shown` starts fitted again. */
export function useStageView(shown: string) {
  const stage = useRef<HTMLDivElement>(null)
  const image = useRef<HTMLImageElement>(null)
  const [kept, keep] = useState({ shown, ...fitted })
  // Set while rendering, not in an effect, so that the new picture isn't painted with the last
  // one's zoom.
  if (kept.shown !== shown) keep({ shown, ...fitted })
  const { zoom, x, y } = kept

  function show(view: typeof fitted) {
    // Half of what sticks out: 600 px at zoom 2 on a stage of 800 may move 200 px either way, and
    // a picture that fits can't move.
    const slack = (imagePx = 0, stagePx = 0) => Math.max(0, (imagePx * view.zoom - stagePx) / 2)
    const across = slack(image.current?.offsetWidth, stage.current?.clientWidth)
    const down = slack(image.current?.offsetHeight, stage.current?.clientHeight)
    keep({ shown, zoom: view.zoom, x: clamp(view.x, -across, across), y: clamp(view.y, -down, down) })
  }

  return {
    stage,
    image,
    zoom,
    transform: `translate(${x}px, ${y}px) scale(${zoom})`,
    pan: useClampedDrag({ x, y }, place => show({ zoom, ...place }), stage),
    zoomBy: (factor: number) => show({ x, y, zoom: clamp(zoom * factor, 1, largestZoom) }),
    zoomTo: (level: number) => show({ ...fitted, zoom: level }),
  }
}
