import type { Sharp } from 'sharp'
import type { Size } from '../interface/geometry.ts'
import type { Bitmap, Images } from '../interface/images.ts'
import { fromRgba, toRgba } from './pixels.ts'

// It takes a tenth of a second to load, which the start can't spare.
const loadSharp = async () => (await import('sharp')).default

export const images: Images = {
  async load(path, size) {
    const sharp = await loadSharp()
    return toBitmap(sharp(path), size).catch(() => undefined)
  },

  async resize(bitmap, size) {
    const sharp = await loadSharp()
    const raw = { width: bitmap.width, height: bitmap.height, channels: 4 } as const
    return toBitmap(sharp(toRgba(bitmap), { raw }), size)
  },
}

async function toBitmap(image: Sharp, { width, height }: Size): Promise<Bitmap> {
  const scaled = image.resize(width, height, { fit: 'fill' })
  const { data, info } = await scaled.toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return fromRgba(data, info)
}
