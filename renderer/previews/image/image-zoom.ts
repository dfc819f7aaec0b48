/*
 * Works out the scale at which an image fits its viewport, and the next zoom after a step.
 */
import { clamp } from '../../../lib/pure/clamp.ts'

export interface Size {
  width: number
  height: number
}

export const viewportPadding = 32
export const zoomStep = 1.25
export const wheelZoomStep = 1.1

/** An image is never enlarged to fit. */
export function fitScale(image: Size | undefined, viewport: Size | undefined): number {
  if (!image || !viewport) return 1
  // A viewport side of 1032 leaves 900 px, so an image side of 1800 gives 0.5.
  const ratio = (side: keyof Size) => ((viewport[side] - viewportPadding) * 0.9) / image[side]
  return Math.min(1, ratio('width'), ratio('height'))
}

export function zoomedBy(zoom: number, factor: number): number {
  return clamp(zoom * factor, 0.1, 16)
}
