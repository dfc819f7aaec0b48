import type { Size } from './geometry.ts'

export interface Bitmap extends Size {
  /** Row by row, four bytes a pixel: blue, green, red, alpha. The colours are multiplied by the alpha. */
  pixels: Uint8Array
}

export interface Images {
  /** Reads a PNG file, scaled to a size. Returns nothing when it is missing or no picture. */
  load(path: string, size: Size): Promise<Bitmap | undefined>
  resize(bitmap: Bitmap, size: Size): Promise<Bitmap>
}
