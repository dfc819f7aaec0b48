/*
 * Draws a ring with a cross into a copy of a bitmap at the agent's pointer, after scaling it from
 * CSS pixels to image pixels, and a second mark where the page saw the input if that was
 * elsewhere.
 */
import type { Bitmap, Point, Size } from '../../../../shell/index.ts'

/** In CSS pixels of the page. */
export interface PointerMark extends Point {
  cssWidth: number
  cssHeight: number
  feedback?: string
  /** Where the page has seen the input. */
  observed?: Point
}

/**
 * Blue, green, red, alpha, as in a `Bitmap`.
 */
const sentColour = [120, 130, 10, 255]
const observedColour = [220, 110, 40, 255]
/**
 * Must cover the longest arm of the cross, 14.
 */
const reach = 15

/** Returns a copy with the agent's pointer marked. `origin` and `viewport` say what part of the page the image shows. */
export function drawPointerOverlay(
  image: Bitmap,
  mark: PointerMark,
  origin: Point = { x: 0, y: 0 },
  viewport: Size = { width: mark.cssWidth, height: mark.cssHeight },
): Bitmap {
  const marked = { ...image, pixels: new Uint8Array(image.pixels) }
  const place = ({ x, y }: Point) => ({
    x: ((x - origin.x) * image.width) / viewport.width,
    y: ((y - origin.y) * image.height) / viewport.height,
  })
  // With an image 80 wide and a viewport of 40, x 10 lands on 20. Only the pointer itself is
  // refused outside the image; `observed` is merely clipped.
  if (!isWithin(image, place(mark))) throw new Error('POINTER_OUT_OF_CAPTURE')
  drawMark(marked, place(mark), mark.feedback === 'observed' ? observedColour : sentColour)
  const { observed } = mark
  if (observed && Math.hypot(observed.x - mark.x, observed.y - mark.y) > 1) {
    drawMark(marked, place(observed), observedColour)
  }
  return marked
}

function drawMark(image: Bitmap, centre: Point, colour: number[]): void {
  for (let dy = -reach; dy <= reach; dy++) {
    for (let dx = -reach; dx <= reach; dx++) {
      const x = Math.round(centre.x + dx)
      const y = Math.round(centre.y + dy)
      // Tested for each pixel, as an x beyond the width would otherwise run into the next row.
      if (isOnRingOrCross(dx, dy) && isWithin(image, { x, y })) image.pixels.set(colour, (y * image.width + x) * 4)
    }
  }
}

function isOnRingOrCross(dx: number, dy: number): boolean {
  const across = Math.abs(dx)
  const down = Math.abs(dy)
  // The ring lies between radius 8.5 and 11.5; the arms are three pixels wide.
  return Math.abs(Math.hypot(dx, dy) - 10) < 1.5 || (Math.min(across, down) <= 1 && Math.max(across, down) <= 14)
}

function isWithin({ width, height }: Size, { x, y }: Point): boolean {
  return x >= 0 && y >= 0 && x < width && y < height
}
