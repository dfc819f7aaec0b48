import { clamp } from '../../../lib/pure/clamp.ts'

export const cropViewEdge = 280
export const zoomRange = { min: 1, max: 4 }

/** `x` and `y` are view pixels by which the picture is moved from the centre. */
export interface CropState {
  zoom: number
  x: number
  y: number
}

export interface Size {
  width: number
  height: number
}

/** The clamped state, the picture's size as shown, and the square under the view in the picture's own pixels. */
export interface CropGeometry extends CropState, Size {
  originX: number
  originY: number
  edge: number
}

export const centredCrop: CropState = { zoom: 1, x: 0, y: 0 }

/** At zoom 1 the picture's shorter side just fills the view, and no offset can uncover any of the view. */
export function cropGeometry(picture: Size, viewEdge: number, crop: CropState): CropGeometry {
  const zoom = clamp(crop.zoom, zoomRange.min, zoomRange.max)
  const edge = Math.min(picture.width, picture.height) / zoom
  const scale = viewEdge / edge
  const spareX = (picture.width - edge) / 2
  const spareY = (picture.height - edge) / 2
  const x = clamp(crop.x, -spareX * scale, spareX * scale)
  const y = clamp(crop.y, -spareY * scale, spareY * scale)
  const shown = { width: picture.width * scale, height: picture.height * scale }
  return { zoom, x, y, ...shown, originX: spareX - x / scale, originY: spareY - y / scale, edge }
}
