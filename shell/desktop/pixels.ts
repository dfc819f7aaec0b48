import type { Size } from '../interface/geometry.ts'
import type { Bitmap } from '../interface/images.ts'

type Pixel = [number, number, number, number]

export function mapPixels(pixels: Uint8Array, change: (...pixel: Pixel) => Pixel): Uint8Array {
  const changed = new Uint8ClampedArray(pixels.length)
  for (let at = 0; at < pixels.length; at += 4) {
    const pixel = change(pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0, pixels[at + 3] ?? 0)
    for (let channel = 0; channel < 4; channel++) changed[at + channel] = pixel[channel] ?? 0
  }
  return new Uint8Array(changed.buffer)
}

/** Red, green, blue and alpha, with the colours not multiplied by the alpha. */
export function toRgba({ pixels }: Bitmap): Uint8Array {
  return mapPixels(pixels, (blue, green, red, alpha) => {
    const factor = alpha && 255 / alpha
    return [red * factor, green * factor, blue * factor, alpha]
  })
}

/** Written out, since `mapPixels` takes twice as long, and the icon is read during the start. */
export function fromRgba(rgba: Uint8Array, { width, height }: Size): Bitmap {
  const pixels = new Uint8ClampedArray(rgba)
  for (let at = 0; at < pixels.length; at += 4) {
    const factor = (rgba[at + 3] ?? 0) / 255
    pixels[at] = (rgba[at + 2] ?? 0) * factor
    pixels[at + 1] = (rgba[at + 1] ?? 0) * factor
    pixels[at + 2] = (rgba[at] ?? 0) * factor
  }
  return { width, height, pixels: new Uint8Array(pixels.buffer) }
}
