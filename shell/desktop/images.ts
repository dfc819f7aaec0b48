import { readFile } from 'node:fs/promises'
import { PNG } from 'pngjs'
import type { Size } from '../interface/geometry.ts'
import type { Bitmap, Images } from '../interface/images.ts'
import { fromRgba } from './pixels.ts'

/** For the few small icons of the desktop. The library that draws all else takes 20 MB and a tenth of a second. */
export const images: Images = {
  async load(path, size) {
    try {
      const picture = PNG.sync.read(await readFile(path))
      return scale(fromRgba(picture.data, picture), size)
    } catch {
      return undefined
    }
  },

  resize: async (bitmap, size) => scale(bitmap, size),
}

/** Each pixel is the average of those that it covers. */
function scale({ pixels, width, height }: Bitmap, to: Size): Bitmap {
  const scaled = new Uint8Array(to.width * to.height * 4)
  for (let index = 0; index < scaled.length; index++) {
    const channel = index % 4
    const place = Math.floor(index / 4)
    const [left, right] = coveredBy(place % to.width, width / to.width)
    const [top, bottom] = coveredBy(Math.floor(place / to.width), height / to.height)
    let sum = 0
    for (let row = top; row < bottom; row++) {
      for (let column = left; column < right; column++) sum += pixels[(row * width + column) * 4 + channel] ?? 0
    }
    scaled[index] = Math.round(sum / ((right - left) * (bottom - top)))
  }
  return { ...to, pixels: scaled }
}

function coveredBy(place: number, ratio: number): [from: number, until: number] {
  const from = Math.floor(place * ratio)
  return [from, Math.max(from + 1, Math.round((place + 1) * ratio))]
}
