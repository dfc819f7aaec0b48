import type { Bitmap } from '../../../shell/index.ts'

const size = 32

/** Painted in this order. The colours are blue, green, red and alpha. */
const rectangles = [
  { top: 2, bottom: 29, left: 5, right: 26, colour: [132, 128, 20, 255] },
  { top: 6, bottom: 25, left: 9, right: 23, colour: [245, 250, 250, 255] },
]

/** The sheet of paper that follows the pointer. */
export function drawDragIcon(): Bitmap {
  const pixels = new Uint8Array(size * size * 4)
  for (const { top, bottom, left, right, colour } of rectangles) {
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) pixels.set(colour, (row * size + column) * 4)
    }
  }
  return { width: size, height: size, pixels }
}
