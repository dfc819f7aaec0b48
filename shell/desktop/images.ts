import type { Sharp } from 'sharp'
import type { Bitmap, Images } from '../interface/images.ts'
import { fromRgba, toRgba } from './pixels.ts'

// It takes a tenth of a second to load, which the start can't spare.
const loadSharp = async () => (await import('sharp')).default

export const images: Images = {
  async load(path) {
    const sharp = await loadSharp()
    return toBitmap(sharp(path)).catch(() => undefined)
  },

  async resize(bitmap, { width, height }) {
    const sharp = await loadSharp()
    const raw = { width: bitmap.width, height: bitmap.height, channels: 4 } as const
    return toBitmap(sharp(toRgba(bitmap), { raw }).resize(width, height, { fit: 'fill' }))
  },
}

async function toBitmap(image: Sharp): Promise<Bitmap> {
  const { data, info } = await image.toColourspace('srgb').ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return fromRgba(data, info)
}
